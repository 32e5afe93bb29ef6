/**
 * The AI agent: a receptionist who answers the user's numbers, and the calls that she makes.
 *
 * The receptionist is an agent in the user's ElevenLabs account. This area tells her what the brief says, and the
 * function at Twilio hands calls over to her. Whoever has her call somebody plans it (`planCall`,
 * `scripts/scheduled.ts`). What follows from a call begins when it is settled, once (`calls/settling.ts`).
 */
import type { Area } from "../ground/area.ts";
import { leavingElevenLabs } from "./agent/keeping.ts";
import { agentRoutes } from "./agent/routes.ts";
import { followupRoutes } from "./calls/followups.ts";
import { endingUnanswered, outgoingRoutes } from "./calls/outgoing.ts";
import { aiCallRoutes } from "./calls/routes.ts";
import { completingLog, fetchingRecording, forgettingTalk } from "./calls/settling.ts";
import { spendingRoutes } from "./calls/spending.ts";
import { looking } from "./looking.ts";
import { modeRoutes } from "./mode-routes.ts";
import { frontdeskNumberRoutes } from "./number.ts";
import { frontdeskSteps, frontdeskTables } from "./schema.ts";
import { draftRoutes } from "./scripts/drafts.ts";
import { scriptRoutes } from "./scripts/routes.ts";
import { placingScheduled, scheduledCallRoutes } from "./scripts/scheduled.ts";

export const frontdesk: Area = {
  steps: frontdeskSteps,
  tables: frontdeskTables,
  routes(app, service) {
    agentRoutes(app, service);
    modeRoutes(app, service);
    frontdeskNumberRoutes(app, service);
    outgoingRoutes(app, service);
    aiCallRoutes(app, service);
    spendingRoutes(app);
    followupRoutes(app);
    scriptRoutes(app);
    scheduledCallRoutes(app);
    draftRoutes(app, service);
  },
  leave: leavingElevenLabs,
  jobs: {
    "frontdesk.ask": looking,
    "frontdesk.recording": fetchingRecording,
    "frontdesk.forget": forgettingTalk,
    "frontdesk.call": placingScheduled,
  },
  listeners: { "frontdesk.unanswered": endingUnanswered, "frontdesk.logged": completingLog },
};
