/** The agent's calls, as stored and as pages show them. */
import type {
  AiCall,
  AiCallStatus,
  CallOutcome,
  TranscriptTurn,
} from "../../../domain/api/frontdesk.ts";
import { contactName } from "../../../domain/rows/sql.ts";
import { refuse } from "../../core/refusal.ts";
import type { Db } from "../../core/store/sqlite.ts";

export interface StoredCall {
  id: string;
  call_sid: string;
  conversation_id: string | null;
  direction: "inbound" | "outbound";
  contact_id: string | null;
  phone_number: string | null;
  started_at: string;
  ended_at: string | null;
  duration_seconds: number;
  cost_cents: number | null;
  status: AiCallStatus;
  outcome: CallOutcome | null;
  summary: string | null;
  next_steps: string | null;
  playbook_key: string | null;
  transcript: string;
  recording_file: string | null;
  is_recorded: 0 | 1 | null;
  settled_at: string | null;
}

/** In the condition, `a` is the call. */
export function callsWhere(db: Db, condition: string, ...args: (string | number)[]): AiCall[] {
  return db
    .all<AiCall>(
      `SELECT a.id, a.call_sid, a.direction, a.contact_id,
       coalesce(${contactName("p")}, '') AS contact_name, a.phone_number AS to_e164,
       a.started_at, a.ended_at, a.duration_seconds AS duration_sec, a.cost_cents AS retail_cents,
       a.status AS terminal_status, a.outcome AS summary_outcome, a.summary AS summary_text,
       a.next_steps AS summary_next_steps, a.playbook_key, a.is_recorded = 1 AS has_recording
     FROM ai_calls a LEFT JOIN contacts p ON p.id = a.contact_id AND p.deleted_at IS NULL
     WHERE a.deleted_at IS NULL AND ${condition}`,
      ...args,
    )
    .map((call) => ({ ...call, has_recording: Boolean(call.has_recording) }));
}

export const callBySid = (db: Db, sid: string): StoredCall | undefined =>
  db.get("SELECT * FROM ai_calls WHERE call_sid = ?", sid);

export function storedCall(db: Db, id: string): StoredCall {
  const call = db.get<StoredCall>("SELECT * FROM ai_calls WHERE id = ? AND deleted_at IS NULL", id);
  if (!call) throw refuse("NOT_FOUND", "This call is no longer there.");
  return call;
}

export const turnsOf = ({ transcript }: Pick<StoredCall, "transcript">): TranscriptTurn[] =>
  JSON.parse(transcript);
