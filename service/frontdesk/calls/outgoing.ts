/** Calls by the agent to a contact. If a voicemail picks up, it gets the user's own message. */
import { z } from "zod";
import type { AiCallPreflight, AiCallStatus, CallOutcome } from "../../../domain/api/frontdesk.ts";
import type { CallStatus } from "../../../domain/api/phone/calls.ts";
import { hasOwnFirstName } from "../../../domain/names.ts";
import { smsPhoneOf } from "../../../domain/phone.ts";
import { contactName } from "../../../domain/rows/sql.ts";
import type { App } from "../../core/area.ts";
import { readBody, text } from "../../core/http/read.ts";
import { unreachedParty } from "../../core/jobs/attempt.ts";
import { listenAsync } from "../../core/jobs/events.ts";
import { callsOf } from "../../core/providers/twilio-calls.ts";
import { Refusal, refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { type Account, insert, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { timeAfter } from "../../core/store/times.ts";
import { writeWhenFree } from "../../core/store/wait-until-free.ts";
import { isMachine } from "../../phone/answering/function.ts";
import { addressOf, type Hosted, hostedFor } from "../../phone/answering/hosted.ts";
import { updateAnswering } from "../../phone/answering/hosting.ts";
import { soundPath } from "../../phone/answering/rules.ts";
import { rememberCalledContact } from "../../phone/calls/called-contacts.ts";
import { followCall } from "../../phone/calls/follow-call.ts";
import { callSettings } from "../../phone/calls/settings.ts";
import { twilioFor, twilioIfAny } from "../../phone/connection.ts";
import { callableNumber, callerNumber } from "../../phone/live/prepare-call.ts";
import { storedAgent, updateAgentSoon } from "../agent/account.ts";
import type { CallVariables } from "../agent/prompt.ts";
import { assertReady, missingFor } from "../agent/readiness.ts";
import { assertCanTalk } from "../agent/setup.ts";
import { spokenName } from "../brief/brief.ts";
import { playbooksOf, savedConfig } from "../scripts/stored.ts";
import { tryFetchConversations } from "./fetch-conversations.ts";
import { finishCall } from "./finish-call.ts";
import type { StoredCall } from "./rows.ts";
import { SPENT, spentUntil } from "./spending.ts";

const MAX_BRIEFING_LENGTH = 800;
const MAX_RING_MS = 5 * 60_000;

export const callRequest = z.object({ contact_id: text(100), playbook: text(100).nullish() });

export function outgoingRoutes(app: App, service: Service): void {
  app.post("/voice/outbound", async (c) => {
    const wanted = await readBody(c, callRequest);
    return c.json({ call_sid: await callContact(service, c.var.account, wanted) }, 201);
  });

  app.get("/ai-calls/preflight", async (c) => {
    const { account } = c.var;
    const talkProblems = storedAgent(account) ? await findTalkProblems(service, account) : [];
    const setupProblems = [...missingFor(account), ...obstacles(service, account)];
    const missing = setupProblems.length > 0 ? setupProblems : talkProblems;
    return c.json({ ready: missing.length === 0, missing } satisfies AiCallPreflight);
  });
}

async function findTalkProblems(service: Service, account: Account): Promise<string[]> {
  try {
    await assertCanTalk(service, account);
    return [];
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    return [error.message];
  }
}

/** Returns Twilio's id of the call that now rings. */
export async function callContact(
  service: Service,
  account: Account,
  { contact_id, playbook = null }: z.output<typeof callRequest>,
): Promise<string> {
  await assertCanTalk(service, account);
  const twilio = twilioFor(service, account);
  assertReady(account);
  const [obstacle] = obstacles(service, account);
  if (obstacle) throw refuse("CONFLICT", `Ilvy can't call now. ${obstacle}`);
  if (playbook && !playbooksOf(account).some(({ key }) => key === playbook)) {
    throw refuse("NOT_FOUND", "This playbook is no longer there.");
  }
  const contact = contactFor(account, contact_id);
  const { to, from } = account.write((tx) => ({
    to: callableNumber(tx, contact.phone),
    from: callerNumber(tx).phone_number,
  }));
  // Twilio gets the agent's key while calls are expected (`receptionistRules`).
  account.write((tx) =>
    tx.run("UPDATE agent_accounts SET calls_until = ?", timeAfter(tx.now, MAX_RING_MS)),
  );
  await updateAnswering(service, account);
  const hosted = hostedFor(account) as Hosted;
  const query = new URLSearchParams({
    // When somebody picks up, the function at Twilio runs `answerForReceptionist`.
    step: "spoken-for",
    ...variablesFor(account, contact, playbook),
    ...messageFor(account, hosted),
  });
  const address = addressOf(twilio, hosted, `/calls?${query}`);
  const { sid: call_sid } = await callsOf(twilio).placeThrough(from, to, address);
  await writeWhenFree(account, (tx) => {
    insert(tx, "ai_calls", {
      call_sid,
      direction: "outbound",
      contact_id,
      phone_number: to,
      started_at: tx.now,
      status: "in_progress",
      playbook_key: playbook,
    });
    rememberCalledContact(tx, to, contact_id);
    followCall(tx, { call_sid, answered_by: "receptionist" });
  });
  return call_sid;
}

function obstacles(service: Service, account: Account): string[] {
  return [
    ...(hostedFor(account) ? [] : ["Switch calls on for a number in Settings → Phone numbers."]),
    ...(spentUntil(account, service.now()) ? [SPENT] : []),
  ];
}

interface CalledContact {
  first_name: string | null;
  last_name: string | null;
  email: string | null;
  name: string;
  company: string | null;
  ilvy_briefing: string | null;
  phone: string;
}

export function contactFor(db: Db, id: string): CalledContact {
  const found = db.get<Omit<CalledContact, "phone"> & Parameters<typeof smsPhoneOf>[0]>(
    `SELECT p.first_name, p.last_name, p.email, ${contactName("p")} AS name, c.name AS company,
       p.ilvy_briefing, p.phone, p.phone_secondary, p.primary_phone
     FROM contacts p LEFT JOIN companies c ON c.id = p.company_id AND c.deleted_at IS NULL
     WHERE p.id = ? AND p.deleted_at IS NULL`,
    id,
  );
  if (!found) throw refuse("NOT_FOUND", "Contact not found.");
  const phone = smsPhoneOf(found);
  if (phone) return { ...found, phone };
  throw refuse("NO_PHONE_ON_CONTACT", "This contact has no phone number on file.");
}

function variablesFor(db: Db, contact: CalledContact, playbook: string | null): CallVariables {
  const { name, company, ilvy_briefing } = contact;
  const first_name = hasOwnFirstName(contact) ? contact.first_name : null;
  const config = savedConfig(db);
  const savedGreeting = first_name
    ? config?.first_message_with_name
    : config?.first_message_without_name;
  const hello = first_name ? `Hello ${first_name}` : "Hello";
  return {
    greeting:
      savedGreeting?.replaceAll(/\{\{\s*\w*name\s*\}\}/g, first_name ?? "") ??
      `${hello}, this is Ilvy from ${spokenName(db)}.`,
    task: `You have called them.${playbook ? ` Follow the script “${playbook}”.` : ""}`,
    person: [
      name && `You talk with ${name}${company ? ` of ${company}` : ""}.`,
      ilvy_briefing?.slice(0, MAX_BRIEFING_LENGTH),
    ]
      .filter(Boolean)
      .join(" "),
  };
}

function messageFor(db: Db, hosted: Hosted): { sound?: string } {
  const drop = db.get<{ audio_file: string | null }>(
    "SELECT audio_file FROM voicemail_drops WHERE id = ? AND deleted_at IS NULL",
    callSettings(db).ilvy_default_voicemail_drop_id,
  );
  const isUploaded = drop?.audio_file && drop.audio_file in JSON.parse(hosted.sounds);
  return isUploaded ? { sound: soundPath(drop.audio_file as string) } : {};
}

const WITHOUT_CONVERSATION =
  "FROM ai_calls WHERE call_sid = ? AND conversation_id IS NULL AND settled_at IS NULL";

/** Finishes a call by the agent in which she didn't get to talk. */
export const finishUnansweredCall = listenAsync(
  ["call.completed"],
  async ({ payload: call }, { service, account }) => {
    const { call_sid, duration_seconds, started_at } = call;
    if (!(await tryFetchConversations(service, account))) {
      throw refuse("ELEVENLABS_FAILED", "Nobody knows yet whether she got to talk.");
    }
    const isCutShort =
      call.status === "completed" && !(await wasMachine(service, account, call_sid));
    return (tx) => {
      const aiCall = tx.get<StoredCall>(`SELECT * ${WITHOUT_CONVERSATION}`, call_sid);
      if (!aiCall) return;
      const usual = isCutShort ? CUT_SHORT : (UNANSWERED[call.status] ?? NOBODY);
      const { status, ...findings } = aiCall.ended_at ? BY_USER : usual;
      update(tx, "ai_calls", aiCall.id, {
        status,
        duration_seconds,
        ended_at: timeAfter(started_at, duration_seconds * 1_000),
      });
      finishCall(tx, aiCall.id, findings);
      // ElevenLabs may have stopped taking calls since the last test.
      if (isCutShort) updateAgentSoon(tx);
    };
  },
  {
    wants: ({ payload }, db) =>
      payload.call_sid && db.get(`SELECT 1 ${WITHOUT_CONVERSATION}`, payload.call_sid),
  },
);

/** Returns whether a voicemail or a fax picked up. Assumes so if Twilio no longer knows the call. */
async function wasMachine(
  service: Service,
  account: Account,
  callSid: string | null,
): Promise<boolean> {
  const twilio = twilioIfAny(service, account);
  if (!twilio || !callSid) return true;
  try {
    return isMachine((await callsOf(twilio).leg(callSid)).answered_by);
  } catch (error) {
    if (unreachedParty(error)) throw error;
    return true;
  }
}

interface CallEnd {
  status: AiCallStatus;
  outcome: CallOutcome;
  summary?: string;
}

const BY_USER: CallEnd = { status: "ended_by_user", outcome: "other" };
const NOBODY: CallEnd = { status: "no-answer", outcome: "no_answer" };
const CUT_SHORT: CallEnd = {
  status: "failed",
  outcome: "error",
  summary: "They picked up, but the call ended before Ilvy could talk with them.",
};
const UNANSWERED: Partial<Record<CallStatus, CallEnd>> = {
  // A machine picked up.
  completed: { status: "voicemail", outcome: "voicemail" },
  busy: { status: "busy", outcome: "no_answer" },
  canceled: { status: "canceled", outcome: "no_answer" },
  failed: { status: "failed", outcome: "error" },
};
