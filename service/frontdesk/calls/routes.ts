/** The endpoints of the agent's calls: the log, current calls, totals and recordings. */

import { z } from "zod";
import type {
  AiCallPeriodStats,
  AiCallStats,
  AiCallsPage,
  AiCallWithTranscript,
  TranscriptTurn,
} from "../../../domain/api/frontdesk.ts";
import { DAY_MS, HOUR_MS } from "../../../domain/durations.ts";
import { dateKeyInZone, zonedTimeToInstant } from "../../../domain/zones.ts";
import type { App } from "../../core/area.ts";
import { count, readQuery, text } from "../../core/http/read.ts";
import { agentsOf } from "../../core/providers/elevenlabs-agents.ts";
import { callsOf } from "../../core/providers/twilio-calls.ts";
import { refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { accountZone } from "../../core/settings/zone.ts";
import { type Account, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { timeAfter } from "../../core/store/times.ts";
import { writeWhenFree } from "../../core/store/wait-until-free.ts";
import { noteOpened } from "../../phone/calls/waiting.ts";
import { twilioFor } from "../../phone/connection.ts";
import { soundReply } from "../../phone/sounds/files.ts";
import { connectedElevenLabs } from "../agent/account.ts";
import { fetchConversations } from "./fetch-conversations.ts";
import { callBySid, callsWhere, type StoredCall, storedCall, turnsOf } from "./rows.ts";

const query = z.object({
  limit: count(200, 50),
  offset: count(Number.MAX_SAFE_INTEGER, 0),
  contact_id: text(100).optional(),
});
/** A call that began earlier and has no end isn't going on any more. */
const MAX_CALL_MS = 3 * HOUR_MS;

export function aiCallRoutes(app: App, service: Service): void {
  app.get("/ai-calls", (c) => {
    const { limit, offset, contact_id } = readQuery(c, query);
    const found = callsWhere(
      c.var.account,
      `a.status <> 'in_progress' ${contact_id ? "AND a.contact_id = ?" : ""}
       ORDER BY a.started_at DESC, a.id LIMIT ? OFFSET ?`,
      ...(contact_id ? [contact_id] : []),
      limit + 1,
      offset,
    );
    const has_more = found.length > limit;
    return c.json({ calls: found.slice(0, limit), limit, offset, has_more } satisfies AiCallsPage);
  });

  app.get("/ai-calls/active", async (c) => {
    const { account } = c.var;
    // Stored calls are shown all the same.
    await fetchConversations(service, account).catch((error) =>
      console.debug("[frontdesk] Calls could not be asked for:", error.message),
    );
    const since = timeAfter(account.now().toISOString(), -MAX_CALL_MS);
    const isOpen = "a.ended_at IS NULL AND a.started_at > ? ORDER BY a.started_at DESC, a.id";
    return c.json({ calls: callsWhere(account, isOpen, since) });
  });

  app.get("/ai-calls/stats", (c) => c.json(statsOf(c.var.account, c.var.account.now())));

  app.get("/ai-calls/:id", (c) => {
    const { account } = c.var;
    const stored = storedCall(account, c.req.param("id"));
    const [call] = callsWhere(account, "a.id = ?", stored.id);
    const transcript = turnsOf(stored);
    noteOpened(account, stored.call_sid);
    return c.json({ call: { ...call, transcript } as AiCallWithTranscript });
  });

  app.get("/ai-calls/:id/recording", (c) => {
    const call = storedCall(c.var.account, c.req.param("id"));
    if (call.recording_file) {
      noteOpened(c.var.account, call.call_sid);
      return soundReply(c.var.account, call.recording_file);
    }
    const isComing = call.is_recorded === 1 || !call.settled_at;
    throw isComing
      ? refuse("RECORDING_NOT_READY", "This recording is on its way. Try again in a moment.")
      : refuse("NO_RECORDING", "There is no recording of this call.");
  });

  app.get("/voice/live-transcript/:sid", async (c) => {
    const call = ownCall(c.var.account, c.req.param("sid"));
    const turns = await currentTurns(service, c.var.account, call);
    return c.json({ call_sid: call.call_sid, turns });
  });

  app.post("/ai-calls/:sid/end", async (c) => {
    const { account } = c.var;
    const { id, call_sid, ended_at } = ownCall(account, c.req.param("sid"));
    if (ended_at) throw refuse("CONFLICT", "This call is over already.");
    await callsOf(twilioFor(service, account)).end(call_sid);
    await writeWhenFree(account, (tx) =>
      update(tx, "ai_calls", id, { status: "ended_by_user", ended_at: tx.now }),
    );
    return c.json({ ok: true, call_sid });
  });
}

function ownCall(db: Db, sid: string): StoredCall {
  const call = callBySid(db, sid);
  if (!call) throw refuse("NOT_FOUND", "This call isn't one of Ilvy's.");
  return call;
}

/** Returns what was said so far. ElevenLabs reports it during the call. */
async function currentTurns(
  service: Service,
  account: Account,
  call: StoredCall,
): Promise<TranscriptTurn[]> {
  const elevenLabs = connectedElevenLabs(service, account);
  if (call.ended_at || !call.conversation_id || !elevenLabs) return turnsOf(call);
  return (await agentsOf(elevenLabs).conversation(call.conversation_id)).turns;
}

function statsOf(db: Db, now: Date): AiCallStats {
  const zone = accountZone(db);
  const today = zonedTimeToInstant(dateKeyInZone(now.getTime(), zone), "00:00", zone);
  const since = (time: number) =>
    db.get<AiCallPeriodStats>(
      `SELECT count(*) AS calls, coalesce(sum(cost_cents), 0) AS total_cents,
         coalesce(avg(duration_seconds), 0) AS avg_seconds
       FROM ai_calls WHERE deleted_at IS NULL AND started_at >= ?`,
      new Date(time).toISOString(),
    ) as AiCallPeriodStats;
  return {
    today: since(today),
    week: since(today - 6 * DAY_MS),
    month: since(today - 29 * DAY_MS),
  };
}
