/** Reads the export of a scheduling program. */
import type { BookingColumn, BookingsPreview } from "../../domain/api/calendar.ts";
import { dayFirstKeys, readTime } from "../../domain/typed.ts";

export type Columns = BookingsPreview["columns"];
type Row = Record<string, string>;

export interface ImportedBooking {
  /** In the file, where the header is line 1. */
  line: number;
  type: string;
  /** In epoch milliseconds. */
  start: number;
  end: number;
  name: string;
  email: string | null;
  phone: string | null;
  location: string | null;
  isCancelled: boolean;
  answers: { label: string; answer: string }[];
}

/** The first pattern that fits counts, so the likelier ones come first. */
const HEADERS: Record<BookingColumn, RegExp[]> = {
  event_type: [/^event type name$/, /^event type$/, /^event name$/, /^event$/],
  start: [/^start date & time$/, /^start (date|time)/, /^start/],
  end: [/^end date & time$/, /^end (date|time)/, /^end/],
  invitee_name: [/^invitee name$/, /^invitee full name$/, /^invitee$/, /^name$/],
  email: [/^invitee email/, /^email/],
  phone: [/^text reminder number$/, /^invitee phone/, /^phone/],
  location: [/^location/],
  canceled: [/^cancell?ed$/, /^status$/],
};

export function columnsOf(rows: Row[]): Columns {
  const headers = Object.keys(rows[0] ?? {});
  const plain = new Map(headers.map((header) => [header, header.trim().toLowerCase()]));
  const find = (forms: RegExp[]) =>
    forms.flatMap((form) => headers.find((header) => form.test(plain.get(header) ?? "")) ?? [])[0];
  const chosen = Object.entries(HEADERS).map(([role, forms]) => [role, find(forms) ?? null]);
  const responses = headers.filter((header) => /^(response|answer) ?\d+$/i.test(header.trim()));
  return { ...Object.fromEntries(chosen), responses };
}

/** Returns each row as a booking, or why it can't be read. */
export function readRows(
  rows: Row[],
  columns: Columns,
  zone: string,
): (ImportedBooking | { line: number; reason: string })[] {
  const cell = (row: Row, role: BookingColumn) => row[columns[role] ?? ""]?.trim() ?? "";
  const isDayFirst = dayFirstKeys(rows, false).has(columns.start ?? "");
  const timeIn = (text: string) =>
    text.includes(":") ? readTime(text, zone, isDayFirst) : Number.NaN;
  return rows.map((row, i) => {
    const line = i + 2;
    const [start, end] = [timeIn(cell(row, "start")), timeIn(cell(row, "end"))];
    const email = cell(row, "email").toLowerCase() || null;
    const phone = cell(row, "phone") || null;
    const name = nameIn(row) || cell(row, "invitee_name") || email || phone;
    if (!cell(row, "event_type")) return { line, reason: "no event type" };
    if (Number.isNaN(start)) return { line, reason: "no start that can be read" };
    if (!name) return { line, reason: "no invitee" };
    return {
      line,
      type: cell(row, "event_type"),
      start,
      end: end > start ? end : start + 30 * 60_000,
      name,
      email,
      phone,
      location: cell(row, "location") || null,
      isCancelled: /^(true|yes|1|cancell?ed)$/i.test(cell(row, "canceled")),
      answers: columns.responses.flatMap((header) => {
        const answer = row[header]?.trim();
        const question = row[questionOf(row, header)]?.trim();
        return answer ? [{ label: question || header, answer }] : [];
      }),
    };
  });
}

const column = (row: Row, name: string) =>
  Object.keys(row).find((header) => header.trim().toLowerCase() === name) ?? "";

const nameIn = (row: Row) =>
  ["invitee first name", "invitee last name"]
    .map((name) => row[column(row, name)]?.trim())
    .filter(Boolean)
    .join(" ");

/** "Response 2" answers "Question 2". */
const questionOf = (row: Row, header: string) =>
  column(row, `question ${header.replace(/\D/g, "")}`);
