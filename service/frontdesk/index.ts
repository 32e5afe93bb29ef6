/**
 * The AI agent Ilvy: a receptionist who answers the user's numbers, and makes calls.
 *
 * The receptionist is an agent in the user's ElevenLabs account. This area gives her the brief, and the function at
 * Twilio hands calls over to her. The follow-ups of a call begin once, when it is finished (`calls/finish-call.ts`).
 */
import type { Area } from "../core/area.ts";
import { agentRoutes } from "./agent/routes.ts";
import { elevenLabsCleanup } from "./agent/setup.ts";
import { deleteConversationJob, fetchRecordingJob, onCallCompleted } from "./calls/finish-call.ts";
import { followupRoutes } from "./calls/followups.ts";
import { finishUnansweredCall, outgoingRoutes } from "./calls/outgoing.ts";
import { aiCallRoutes } from "./calls/routes.ts";
import { spendingRoutes } from "./calls/spending.ts";
import { modeRoutes } from "./mode-routes.ts";
import { frontdeskNumberRoutes } from "./number.ts";
import { frontdeskMigrations, frontdeskTables } from "./schema.ts";
import { draftRoutes } from "./scripts/drafts.ts";
import { scriptRoutes } from "./scripts/routes.ts";
import { placeCallJob, scheduledCallRoutes } from "./scripts/scheduled.ts";
import { syncAgentJob } from "./sync-agent.ts";

export const frontdesk: Area = {
  migrations: frontdeskMigrations,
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
  onAccountClose: elevenLabsCleanup,
  jobs: {
    "frontdesk.ask": syncAgentJob,
    "frontdesk.recording": fetchRecordingJob,
    "frontdesk.forget": deleteConversationJob,
    "frontdesk.call": placeCallJob,
  },
  listeners: { "frontdesk.unanswered": finishUnansweredCall, "frontdesk.logged": onCallCompleted },
};
