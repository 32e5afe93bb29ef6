/** The endpoints of the call log. */
import { z } from "zod";
import type { CallsPage } from "../../../domain/api/phone/calls.ts";
import { digitsAfterCountryCode, searchedDigits } from "../../../domain/phone.ts";
import { CONTACTS_WITH_TEXT } from "../../../domain/rows/contacts.ts";
import { foldText } from "../../../domain/text.ts";
import type { App } from "../../core/area.ts";
import { deleteUnusedFiles } from "../../core/files/store.ts";
import { flag, readQuery, text } from "../../core/http/read.ts";
import { schedule } from "../../core/jobs/jobs.ts";
import { refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { type Account, softDelete, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { deleteAgentCall } from "../../frontdesk/calls/finish-call.ts";
import { soundReply } from "../sounds/files.ts";
import { callsWhere } from "./calls.ts";
import { fetchCalls } from "./fetch-calls.ts";
import { noteOpened, stopWaiting } from "./waiting.ts";

const within = (min: number, max: number, defaultValue: number) =>
  z.coerce
    .number()
    .int()
    .default(defaultValue)
    .transform((value) => Math.min(max, Math.max(min, value)));

const query = z.object({
  limit: within(1, 200, 50),
  offset: within(0, Number.MAX_SAFE_INTEGER, 0),
  contactId: text(100).optional(),
  voicemail: flag,
  missed: flag,
  search: text(200).trim().optional(),
  from: z.iso.datetime({ offset: true }).optional(),
  to: z.iso.datetime({ offset: true }).optional(),
});

export function callRoutes(app: App, service: Service): void {
  app.get("/calls", (c) =>
    c.json(pageOf(service, c.var.account, readQuery(c, query)) satisfies CallsPage),
  );

  app.post("/calls/refresh", async (c) => {
    const { taken } = await fetchCalls(service, c.var.account);
    return c.json({ changed: taken });
  });

  app.get("/calls/:id", (c) => {
    const [call = null] = callsWhere(service, c.var.account, "c.id = ?", c.req.param("id"));
    return c.json({ call });
  });

  app.get("/calls/:id/recording", (c) => {
    const { recording_file: file, call_sid } = filesOf(c.var.account, c.req.param("id"));
    if (!file) throw refuse("NOT_FOUND", "There is no recording of this call.");
    noteOpened(c.var.account, call_sid);
    return soundReply(c.var.account, file);
  });

  app.post("/calls/:id/mark-read", (c) => {
    const id = c.req.param("id");
    c.var.account.write((tx) => {
      const { call_sid } = filesOf(tx, id);
      update(tx, "calls", id, { voicemail_read_at: tx.now });
      if (call_sid) stopWaiting(tx, call_sid);
    });
    return c.json({ ok: true });
  });

  app.delete("/calls/:id", (c) => {
    deleteCall(c.var.account, c.req.param("id"));
    return c.json({ ok: true });
  });
}

const MISSED =
  "c.direction = 'inbound' AND c.status IN ('missed', 'no-answer', 'busy', 'failed', 'voicemail')";
const VOICEMAIL = "c.status = 'voicemail'";

function pageOf(service: Service, db: Db, filters: z.output<typeof query>): CallsPage {
  const { limit, offset, contactId, voicemail, missed, search, from, to } = filters;
  const conditions: [condition: string, ...args: string[]][] = [];
  if (contactId) conditions.push(["c.contact_id = ?", contactId]);
  if (from) conditions.push(["c.started_at >= ?", new Date(from).toISOString()]);
  if (to) conditions.push(["c.started_at < ?", new Date(to).toISOString()]);
  if (search) conditions.push(searchCondition(search));
  const base = ["1", ...conditions.map(([condition]) => condition)].join(" AND ");
  const args = conditions.flatMap(([, ...values]) => values);
  const wanted = `(${missed ? MISSED : "1"}) AND (${voicemail ? VOICEMAIL : "1"})`;

  // A search reads all calls, and the names of all contacts. So it runs once for the page and its totals. Without a
  // search, an index has both.
  const { rowids, ...totals } = db.get<Totals & { rowids: string }>(
    `WITH found AS ${search ? "" : "NOT"} MATERIALIZED (
       SELECT c.rowid AS row_id, c.id, c.started_at, c.direction, c.status, c.voicemail_read_at
       FROM calls c WHERE c.deleted_at IS NULL AND ${base})
     SELECT count(*) FILTER (WHERE ${wanted}) AS total,
       count(*) FILTER (WHERE ${MISSED}) AS missed_total,
       count(*) FILTER (WHERE ${VOICEMAIL}) AS voicemail_total,
       count(*) FILTER (WHERE ${VOICEMAIL} AND c.voicemail_read_at IS NULL) AS unread_voicemail_total,
       (SELECT json_group_array(row_id) FROM (
          SELECT c.row_id FROM found c WHERE ${wanted} ORDER BY ${NEWEST} LIMIT ? OFFSET ?)) AS rowids
     FROM found c`,
    ...args,
    limit,
    offset,
  ) as Totals & { rowids: string };
  const page = `c.rowid IN (SELECT value FROM json_each(?)) ORDER BY ${NEWEST}`;
  const calls = callsWhere(service, db, page, rowids);
  return { calls, ...totals, has_more: offset + calls.length < totals.total };
}

type Totals = Omit<CallsPage, "calls" | "has_more">;

const NEWEST = "c.started_at DESC, c.id DESC";

function searchCondition(typed: string): [condition: string, ...args: string[]] {
  const digits = searchedDigits(typed);
  const isNumber = digits.length > 2 && !/\p{L}/u.test(typed);
  if (isNumber) {
    const home = digitsAfterCountryCode(typed);
    const inNumber = (column: string) =>
      `instr(${column}, ?) OR instr(${column}, ?) BETWEEN 3 AND 5`;
    const sql = `(${inNumber("c.from_number")} OR ${inNumber("c.to_number")})`;
    return [sql, digits, home, digits, home];
  }
  const text = foldText(typed);
  return [NAME_OR_TRANSCRIPT, text, text];
}

const NAME_OR_TRANSCRIPT = `(
  c.contact_id IN (${CONTACTS_WITH_TEXT})
  OR c.transcription_text IS NOT NULL AND instr(folded(c.transcription_text), ?))`;

interface Files {
  call_sid: string | null;
  recording_file: string | null;
  /** Its address at Twilio. */
  recording_url: string | null;
}

function filesOf(db: Db, id: string): Files {
  const files = db.get<Files>(
    "SELECT call_sid, recording_file, recording_url FROM calls WHERE id = ? AND deleted_at IS NULL",
    id,
  );
  if (!files) throw refuse("NOT_FOUND", "This call is no longer there.");
  return files;
}

/**
 * Also deletes the recording and the transcript, here and at the providers. The row stays, so that the call isn't
 * fetched again.
 */
function deleteCall(account: Account, id: string): void {
  const { call_sid, recording_file, recording_url } = filesOf(account, id);
  const receptionistFile = account.write((tx) => {
    const nothing = { recording_file: null, recording_url: null, transcription_text: null };
    update(tx, "calls", id, nothing);
    softDelete(tx, "calls", id);
    if (recording_url) {
      const payload = { path: recording_url };
      schedule(tx, { kind: "phone.forget", key: id, dueAt: tx.now, payload });
    }
    return call_sid && deleteAgentCall(tx, call_sid);
  });
  deleteUnusedFiles(account, [recording_file, receptionistFile]);
}
