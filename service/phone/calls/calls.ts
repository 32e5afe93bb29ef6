/** Stores calls, and records them in the activity log and as events. */
import type { AnsweredBy, CallRecord, CallStatus } from "../../../domain/api/phone/calls.ts";
import { phoneKey } from "../../../domain/phone.ts";
import { contactName } from "../../../domain/rows/sql.ts";
import { noteContacted, partnerDetails } from "../../contacts/contacts.ts";
import { refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { insert, type Tx, update } from "../../core/store/account.ts";
import { recordChange } from "../../core/store/change.ts";
import { quietIfOld } from "../../core/store/restored.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { contactByPhone } from "../../texts/texts.ts";
import { endOfTomorrow, soundAddress } from "../sounds/links.ts";
import { findCalledContact } from "./called-contacts.ts";
import { noteCalledBack } from "./waiting.ts";

export interface EndedCall {
  /** The provider's id of the other party's leg. Each call is stored only once. */
  call_sid: string;
  direction: "inbound" | "outbound";
  status: CallStatus;
  from_number: string | null;
  to_number: string | null;
  started_at: string;
  duration_seconds: number;
  answered_by?: AnsweredBy | null;
  /**
   * Set this if the contact isn't simply the one with the number. Null means that nobody knows which of several it was.
   */
  contact_id?: string | null;
}

type Row = Omit<CallRecord, "recording_url"> & { recording_file: string | null };

const COLUMNS = `
  c.id, c.user_id, c.contact_id, coalesce(${contactName("p")}, '') AS contact_name,
  c.direction, c.status, c.from_number, c.to_number, c.started_at, c.duration_seconds, c.voicemail_read_at,
  c.transcription_status, c.transcription_text, c.answered_by, c.call_sid, c.created_at, c.updated_at, c.recording_file`;

/** Returns calls as lists show them. In the condition, `c` is the call and `p` its contact. */
export function callsWhere(
  service: Service,
  db: Db,
  condition: string,
  ...args: (string | number)[]
): CallRecord[] {
  const rows = db.all<Row>(
    `SELECT ${COLUMNS} FROM calls c LEFT JOIN contacts p ON p.id = c.contact_id AND p.deleted_at IS NULL
     WHERE c.deleted_at IS NULL AND ${condition}`,
    ...args,
  );
  const expiryDay = endOfTomorrow(service.now());
  return rows.map(({ recording_file: file, ...call }) => ({
    ...call,
    recording_url: file && soundAddress(service, { id: call.user_id }, file, expiryDay),
  }));
}

function callById(service: Service, db: Db, id: string): CallRecord {
  const [call] = callsWhere(service, db, "c.id = ?", id);
  if (!call) throw refuse("NOT_FOUND", "This call is no longer there.");
  return call;
}

export const isStored = (db: Db, callSid: string) =>
  db.get("SELECT id FROM calls WHERE call_sid = ?", callSid) !== undefined;

/** Returns the id, or undefined if the call is stored already or was deleted. */
export function storeCall(service: Service, tx: Tx, ended: EndedCall): string | undefined {
  if (isStored(tx, ended.call_sid)) return undefined;
  const isInbound = ended.direction === "inbound";
  const partner = isInbound ? ended.from_number : ended.to_number;
  const calledId = isInbound ? undefined : findCalledContact(tx, partner, ended.started_at);
  const contact_id =
    ended.contact_id !== undefined
      ? ended.contact_id
      : (calledId ?? contactByPhone(tx, partner)?.id ?? null);
  const reportingTx = quietIfOld(tx, ended.started_at);
  const is_waiting = ended.status === "voicemail" && !reportingTx.quiet;
  const id = insert(tx, "calls", {
    ...ended,
    contact_id,
    phone_key: phoneKey(partner),
    is_waiting,
  });
  const hasRung = !["failed", "canceled"].includes(ended.status);
  if (!isInbound && hasRung && ended.answered_by !== "receptionist") {
    noteCalledBack(tx, { number: partner, contact_id }, ended.started_at);
  }
  const wasTaken = ended.status === "completed";
  if (contact_id && wasTaken) noteContacted(tx, contact_id, ended.started_at);
  recordChange(reportingTx, {
    entity: "call",
    id,
    action: isInbound ? (wasTaken ? "received" : "missed") : "placed",
    metadata: {
      ...partnerDetails(tx, contact_id),
      from: ended.from_number,
      to: ended.to_number,
      ...(wasTaken && { duration: ended.duration_seconds }),
    },
    event: "call.completed",
    payload: callById(service, tx, id),
  });
  return id;
}

export interface RecordedSound {
  file: string;
  /** Whether the sound will be transcribed. */
  isPending: boolean;
}

export function storeRecording(service: Service, tx: Tx, id: string, sound: RecordedSound): void {
  const exists = update(tx, "calls", id, {
    recording_file: sound.file,
    transcription_status: sound.isPending ? "pending" : null,
  });
  // The call was deleted meanwhile.
  if (!exists) throw refuse("NOT_FOUND", "This call is no longer there.");
  const call = callById(service, tx, id);
  if (call.status !== "voicemail") return;
  recordChange(quietIfOld(tx, call.started_at), {
    entity: "call",
    id,
    action: "voicemail",
    logged: false,
    event: "voicemail.received",
    payload: call,
  });
}
