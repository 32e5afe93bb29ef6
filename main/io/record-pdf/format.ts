/** Formats the values of a record for printing, and builds HTML. */
import { formatPhone } from "../../../domain/phone.ts";

/** Finished HTML. The template `html` inserts it unchanged, and escapes all other values. */
export interface Html {
  html: string;
}

type Piece = Html | string | number | null | undefined | false;

/** A template for HTML. It escapes texts, so that those of records can't add markup. */
export function html(strings: TemplateStringsArray, ...values: (Piece | Piece[])[]): Html {
  const written = values.map((value) => [value].flat().map(toHtml).join(""));
  return { html: strings.map((text, i) => text + (written[i] ?? "")).join("") };
}

function toHtml(piece: Piece): string {
  if (typeof piece === "object" && piece !== null) return piece.html;
  return piece === false ? "" : escapePdfHtml(piece);
}

const ESCAPES: Record<string, string> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
  "'": "&#39;",
};

export function escapePdfHtml(text: string | number | null | undefined): string {
  return String(text ?? "").replace(/[&<>"']/g, (character) => ESCAPES[character] ?? character);
}

export const NONE = "—";

const DAY = { month: "short", day: "numeric", year: "numeric" } as const;

export function formatPdfDate(value: string | null | undefined): string {
  return formatTime(value, DAY);
}

export function formatPdfDateTime(value: string | null | undefined): string {
  return formatTime(value, { ...DAY, hour: "numeric", minute: "2-digit" });
}

function formatTime(value: string | null | undefined, options: Intl.DateTimeFormatOptions): string {
  if (!value) return NONE;
  const time = new Date(withTimeZone(value));
  return Number.isNaN(time.getTime()) ? value : time.toLocaleString(undefined, options);
}

/** A date without a time means a local day. A time with a space and without a time zone is in UTC. */
function withTimeZone(value: string): string {
  if (/^\d{4}-\d\d-\d\d$/.test(value)) return `${value}T00:00`;
  if (/T|Z$|[+-]\d\d:?\d\d$/.test(value)) return value;
  return `${value.replace(" ", "T")}Z`;
}

export function formatPdfMoney(cents: number, currency: string): string {
  const amount = cents / 100;
  try {
    return new Intl.NumberFormat("en-US", { style: "currency", currency }).format(amount);
  } catch {
    return `${currency} ${amount.toFixed(2)}`;
  }
}

export function formatPdfPhone(phone: string | null | undefined): string {
  if (!phone) return NONE;
  // Numbers of other countries may have as many digits as those of North America.
  if (/^\+[2-9]/.test(phone)) return formatPhone(phone);
  const digits = phone.replace(/\D/g, "");
  const [, one, area, exchange, line] = /^(1?)(\d{3})(\d{3})(\d{4})$/.exec(digits) ?? [];
  return area ? `${one ? "+1 " : ""}(${area}) ${exchange}-${line}` : phone;
}

/** Turns "stage_moved" into "Stage moved". */
export function activityLabel(action: string | null | undefined): string {
  const words = (action ?? "").replace(/[_.]+/g, " ").trim();
  return words ? words.slice(0, 1).toUpperCase() + words.slice(1) : "Activity";
}
