/** Notes on contacts, companies and deals. */
import { z } from "zod";
import type { Note, NoteFields, NoteReply, NotesReply } from "../../domain/api/tasks.ts";
import type { App } from "../core/area.ts";
import { count, readBody, readQuery, text } from "../core/http/read.ts";
import { assertNoConflict } from "../core/records/changes.ts";
import { checkLinks } from "../core/records/links.ts";
import { refuse } from "../core/refusal.ts";
import { deletionStamp, insert, type Tx, update } from "../core/store/account.ts";
import { recordChange } from "../core/store/change.ts";
import type { Db } from "../core/store/sqlite.ts";

const id = text(100).nullish();
const body = text(200_000).refine((words) => words.trim() !== "", "must not be empty");
export const newNote = z.object({ body, contact_id: id, company_id: id, deal_id: id });
/** `before` holds the text that the user began to edit. */
const notePatch = z.object({ body, before: z.object({ body: text(200_000) }).optional() });

const noteQuery = z.object({
  contact_id: text(100).optional(),
  company_id: text(100).optional(),
  deal_id: text(100).optional(),
  limit: count(50_000, 1_000),
});

export function noteRoutes(app: App): void {
  app.get("/notes", (c) => {
    const { limit, ...links } = readQuery(c, noteQuery);
    const [link] = Object.entries(links).filter(([, id]) => id);
    const notes = c.var.account.all<Note>(
      `SELECT * FROM notes WHERE deleted_at IS NULL ${link ? `AND ${link[0]} = ?` : ""}
       ORDER BY created_at DESC LIMIT ?`,
      ...(link ? [link[1]] : []),
      limit,
    );
    return c.json({ notes } satisfies NotesReply);
  });

  app.post("/notes", async (c) => {
    const fields = await readBody(c, newNote);
    const note = c.var.account.write((tx) => createNote(tx, fields));
    return c.json({ note } satisfies NoteReply, 201);
  });

  app.patch("/notes/:id", async (c) => {
    const { before, ...patch } = await readBody(c, notePatch);
    const note = c.var.account.write((tx) => {
      assertNoConflict(noteById(tx, c.req.param("id")), patch, before);
      update(tx, "notes", c.req.param("id"), patch);
      return noteById(tx, c.req.param("id"));
    });
    return c.json({ note } satisfies NoteReply);
  });

  app.delete("/notes/:id", (c) => {
    c.var.account.write((tx) => deleteNote(tx, c.req.param("id")));
    return c.json({ ok: true });
  });
}

export function createNote(tx: Tx, fields: NoteFields): Note {
  if (!fields.contact_id && !fields.company_id && !fields.deal_id) {
    throw refuse("INVALID_BODY", "A note must belong to a contact, company, or deal");
  }
  checkLinks(tx, fields);
  const note = noteById(tx, insert(tx, "notes", { ...fields }));
  const metadata = linksOf(note);
  const payload = { ...note };
  recordChange(tx, {
    entity: "note",
    id: note.id,
    action: "created",
    metadata,
    event: "note.created",
    payload,
  });
  return note;
}

function deleteNote(tx: Tx, id: string): void {
  const note = tx.get<Note>("SELECT * FROM notes WHERE id = ?", id);
  if (!note) throw refuse("NOT_FOUND", "This note is no longer there.");
  if (note.deleted_at) return;
  update(tx, "notes", id, { deleted_at: deletionStamp(tx) });
  recordChange(tx, { entity: "note", id, action: "deleted", metadata: linksOf(note) });
}

function noteById(db: Db, id: string): Note {
  const note = db.get<Note>("SELECT * FROM notes WHERE id = ? AND deleted_at IS NULL", id);
  if (!note) throw refuse("NOT_FOUND", "This note is no longer there.");
  return note;
}

const linksOf = ({ contact_id, company_id, deal_id }: Note) => ({
  contact_id,
  company_id,
  deal_id,
});
