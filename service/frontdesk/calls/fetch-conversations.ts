/** Fetches the agent's calls from ElevenLabs, also those that are going on, and stores them. */

import { type AiCallStatus, CALL_OUTCOMES } from "../../../domain/api/frontdesk.ts";
import { DAY_MS, HOUR_MS } from "../../../domain/durations.ts";
import { isHiddenCaller } from "../../../domain/phone.ts";
import { foldText } from "../../../domain/text.ts";
import { isGone } from "../../core/providers/elevenlabs.ts";
import { agentsOf, type Conversation } from "../../core/providers/elevenlabs-agents.ts";
import { Refusal } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { type Account, insert, type Tx, update } from "../../core/store/account.ts";
import { quietIfOld } from "../../core/store/restored.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { fetchSince, timeAfter } from "../../core/store/times.ts";
import { contactsByPhone } from "../../texts/texts.ts";
import { connectedElevenLabs, storedAgent } from "../agent/account.ts";
import { deleteConversationLater, finishCall } from "./finish-call.ts";
import { callBySid, type StoredCall } from "./rows.ts";

/** Fetches at most this often, because several parts of a page need the calls at once. */
const MIN_INTERVAL_MS = 3_000;
/** Longer than any call, because ElevenLabs lists calls by their start. */
const MARGIN_MS = 3 * HOUR_MS;

/** ElevenLabs may take this long to summarize a conversation. */
const MAX_SUMMARY_MS = 7 * DAY_MS;

/** Conversations that weren't phone calls, such as tests on ElevenLabs' own page. */
const notCalls = new Set<string>();

export async function fetchConversations(service: Service, account: Account): Promise<void> {
  const agent = storedAgent(account);
  const elevenLabs = connectedElevenLabs(service, account);
  if (!agent || !elevenLabs) return;
  const now = account.now();
  const sinceLast = now.getTime() - Date.parse(agent.asked_at ?? "1970");
  if (Math.abs(sinceLast) < MIN_INTERVAL_MS) return;
  const agents = agentsOf(elevenLabs);
  const since = fetchSince(agent.asked_at, agent.created_at, now) - MARGIN_MS;
  const found = await agents.conversations(agent.agent_id, new Date(since));
  // Leaves out callers who hung up before the agent was on the line.
  const listed = found.filter(({ status }) => status !== "initiated");
  const ids = new Set([
    ...unfinishedConversations(account, now),
    ...listed.map(({ conversation_id }) => conversation_id),
  ]);
  for (const id of ids) {
    if (notCalls.has(id) || isSettled(account, id)) continue;
    const conversation = await agents.conversation(id).catch(ignoreGone);
    if (!conversation) account.write((tx) => finishDeletedCall(tx, id));
    else if (conversation.call) account.write((tx) => storeConversation(tx, conversation));
    else if (isOver(conversation)) notCalls.add(id);
  }
  account.write((tx) => update(tx, "agent_accounts", agent.id, { asked_at: now.toISOString() }));
}

/** Returns stored conversations without a result. They may be too old for the list that is fetched. */
const unfinishedConversations = (db: Db, now: Date): string[] =>
  db
    .all<{ id: string }>(
      `SELECT conversation_id AS id FROM ai_calls
       WHERE conversation_id IS NOT NULL AND settled_at IS NULL AND started_at > ?`,
      timeAfter(now.toISOString(), -MAX_SUMMARY_MS),
    )
    .map(({ id }) => id);

function ignoreGone(error: unknown): undefined {
  if (!isGone(error)) throw error;
}

/** Finishes a call whose conversation was deleted at ElevenLabs, because no result will come. */
function finishDeletedCall(tx: Tx, conversation: string): void {
  const call = tx.get<StoredCall>(
    "SELECT * FROM ai_calls WHERE conversation_id = ? AND settled_at IS NULL",
    conversation,
  );
  if (!call) return;
  const { started_at, duration_seconds } = call;
  if (!call.ended_at) {
    const ended_at = timeAfter(started_at, duration_seconds * 1_000);
    update(tx, "ai_calls", call.id, { ended_at, status: "completed" });
  }
  finishCall(tx, call.id, { outcome: "other" });
}

/**
 * Returns false if some conversations may be missing. With a refused key there are none, because the agent takes and
 * makes no calls.
 */
export async function tryFetchConversations(service: Service, account: Account): Promise<boolean> {
  try {
    await fetchConversations(service, account);
    return true;
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    return error.code === "ELEVENLABS_REFUSED";
  }
}

const isSettled = (db: Db, conversation: string): boolean =>
  db.get(
    "SELECT id FROM ai_calls WHERE conversation_id = ? AND settled_at IS NOT NULL",
    conversation,
  ) !== undefined;

const wasDeleted = (db: Db, callSid: string): boolean =>
  db.get("SELECT 1 FROM calls WHERE call_sid = ? AND deleted_at IS NOT NULL", callSid) !==
  undefined;

const isOver = ({ status }: Conversation) => status !== "in-progress";

function storeConversation(given: Tx, conversation: Conversation): void {
  const tx = quietIfOld(given, conversation.startedAt);
  const { call, startedAt, seconds, status, findings } = conversation;
  const existing = call && callBySid(tx, call.call_sid);
  if (!call || existing?.settled_at) return;
  if (wasDeleted(tx, call.call_sid)) {
    if (isOver(conversation)) deleteConversationLater(tx, conversation.id);
    return;
  }
  const fields = {
    conversation_id: conversation.id,
    started_at: startedAt,
    ended_at: isOver(conversation)
      ? timeAfter(startedAt, seconds * 1_000)
      : (existing?.ended_at ?? null),
    duration_seconds: seconds,
    cost_cents: conversation.cents,
    status: existing?.status === "ended_by_user" ? existing.status : statusOf(conversation),
    transcript: JSON.stringify(conversation.turns),
  } satisfies Partial<StoredCall>;
  if (existing) update(tx, "ai_calls", existing.id, fields);
  const id = existing?.id ?? addCall(tx, call, fields);
  if (status !== "done" && status !== "failed") return;
  const { next_steps, caller } = findings;
  if (call.direction === "inbound") {
    const contact_id = findCaller(tx, call.external_number, caller);
    update(tx, "ai_calls", id, { contact_id });
  }
  finishCall(tx, id, {
    outcome:
      CALL_OUTCOMES.find((outcome) => outcome === findings.outcome) ??
      (status === "failed" ? "error" : "other"),
    summary: conversation.summary,
    next_steps: typeof next_steps === "string" ? next_steps.trim() || null : null,
    isUrgent: findings.urgent === true,
    isRecorded: conversation.hasSound,
  });
}

function addCall(
  tx: Tx,
  { call_sid, direction, external_number: other }: NonNullable<Conversation["call"]>,
  fields: Partial<StoredCall>,
): string {
  const phone_number = isHiddenCaller(other) ? null : other;
  const contact_id = findCaller(tx, other);
  return insert(tx, "ai_calls", { ...fields, call_sid, direction, phone_number, contact_id });
}

/**
 * If several contacts share the number, returns the one whose name the caller gave. Otherwise the follow-ups could go
 * to the wrong person.
 */
function findCaller(db: Db, number: string, given?: unknown): string | null {
  const people = isHiddenCaller(number) ? [] : contactsByPhone(db, number);
  const words = typeof given === "string" ? wordsOf(given) : [];
  const named = people.filter(({ name }) => {
    const own = wordsOf(name);
    const shared = words.filter((word) => own.includes(word)).length;
    return shared > 0 && shared === Math.min(own.length, words.length);
  });
  const [found, ...others] = people.length > 1 ? named : people;
  return others.length === 0 ? (found?.id ?? null) : null;
}

const wordsOf = (name: string): string[] => foldText(name).match(/[\p{L}\p{N}]+/gu) ?? [];

function statusOf(conversation: Conversation): AiCallStatus {
  if (!isOver(conversation)) return "in_progress";
  if (conversation.status === "failed") return "failed";
  return /duration|time limit/i.test(conversation.endedBecause) ? "timeout_forced" : "completed";
}
