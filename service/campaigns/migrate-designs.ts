/**
 * Changes emails that were begun before 2027 to what new ones have, so that the editor shows what is sent. Older
 * backups bring such emails back. A released migration uses this, so never change it.
 */
import type { Db } from "../core/store/sqlite.ts";

const FORMER_REASON = "You're receiving this because you signed up for updates.";
/** True for past customers, too, who never signed up for anything. */
const REASON = "You're receiving this because we've worked together or you asked to stay in touch.";

const COLUMNS = ["content", "steps", "ab_test_config"];

export function updateDesigns(db: Db): void {
  for (const column of COLUMNS) {
    const rows = db.all<{ id: string; json: string }>(
      `SELECT id, ${column} AS json FROM campaigns WHERE instr(${column}, '<p>') OR instr(${column}, ?)`,
      FORMER_REASON,
    );
    for (const { id, json } of rows) {
      db.run(`UPDATE campaigns SET ${column} = ? WHERE id = ?`, updated(json), id);
    }
  }
}

/** Leaves unreadable JSON as it is, because an error would keep the whole account from opening. */
function updated(json: string): string {
  try {
    return JSON.stringify(JSON.parse(json, updateValue));
  } catch {
    return json;
  }
}

function updateValue(key: string, value: unknown): unknown {
  if (key === "content_json" && typeof value === "string") return updated(value);
  const { type, props } = Object(value);
  if (type === "text" && typeof props?.html === "string") props.html = toPlain(props.html);
  if (type === "footer" && props?.tagline === FORMER_REASON) props.tagline = REASON;
  return value;
}

/** Blank emails began with such tags, between which people wrote several lines and got one paragraph. */
const toPlain = (html: string): string =>
  /^(<p>[^<>]*<\/p>)+$/.test(html) && !/&#?\w+;/.test(html)
    ? html.slice("<p>".length, -"</p>".length).replaceAll("</p><p>", "\n\n")
    : html;
