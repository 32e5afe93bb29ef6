import { type NoteListOptions, notes } from "../../../bridge/contract/tasks.ts";
import type { Note, NoteReply } from "../../../domain/api/tasks.ts";
import { columnsOf, type Rows } from "../../../domain/rows/sql.ts";
import { workerApi } from "../../account/worker-api.ts";
import { type Endpoint, serve } from "../endpoint.ts";
import { listRows } from "../records/read.ts";

const MAX_NOTES = 50_000;

const NOTE_ROWS: Rows<Note> = {
  table: "notes",
  as: "n",
  user: "n.user_id",
  fields: columnsOf("n", [
    "id",
    "user_id",
    "contact_id",
    "company_id",
    "deal_id",
    "body",
    "created_at",
    "updated_at",
    "deleted_at",
  ]),
};

export function registerNotesHandlers(endpoint: Endpoint): void {
  serve(endpoint, notes, {
    async list(options: NoteListOptions = {}) {
      const [link] = [
        { column: "contact_id", id: options.contactId ?? options.contact_id },
        { column: "company_id", id: options.companyId ?? options.company_id },
        { column: "deal_id", id: options.dealId ?? options.deal_id },
      ].filter(({ id }) => id);
      const about = link ? `n.${link.column} = ?` : "1";
      const args = link?.id ? [link.id] : [];
      return listRows(NOTE_ROWS, `${about} ORDER BY n.created_at DESC`, { args, limit: MAX_NOTES });
    },
    async create(note) {
      assertBody(note.body);
      if (!note.contact_id && !note.company_id && !note.deal_id) {
        throw new Error("A note must belong to a contact, company, or deal");
      }
      return (await workerApi<NoteReply>("/notes", { method: "POST", body: note })).note;
    },
    async update(id, body, before) {
      assertBody(body);
      const change = { body, ...(before !== undefined && { before: { body: before } }) };
      return (await workerApi<NoteReply>(pathOf(id), { method: "PATCH", body: change })).note;
    },
  });
}

const pathOf = (id: string) => `/notes/${encodeURIComponent(id)}`;

function assertBody(body: string): void {
  if (!body?.trim()) throw new Error("Note body is required");
}
