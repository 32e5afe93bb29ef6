/** Values of a record as a printed page shows them. */
import { formatPhone } from "../../../domain/phone.ts";

/** HTML that is finished: what stands in a template as anything else is escaped. */
export interface Html {
  html: string;
}

type Piece = Html | string | number | null | undefined | false;

/** A template for markup. Texts of records can never become part of it. */
export function html(strings: TemplateStringsArray, ...values: (Piece | Piece[])[]): Html {
  const written = values.map((value) => [value].flat().map(write).join(""));
  return { html: strings.map((text, i) => text + (written[i] ?? "")).join("") };
}

function write(piece: Piece): string {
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
  const time = new Date(readable(value));
  return Number.isNaN(time.getTime()) ? value : time.toLocaleString(undefined, options);
}

/** A day alone is a local day; a time without a zone that is written with a blank is UTC. */
function readable(value: string): string {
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
  // The number of a German can have as many digits as one of North America.
  if (/^\+[2-9]/.test(phone)) return formatPhone(phone);
  const digits = phone.replace(/\D/g, "");
  const [, one, area, exchange, line] = /^(1?)(\d{3})(\d{3})(\d{4})$/.exec(digits) ?? [];
  return area ? `${one ? "+1 " : ""}(${area}) ${exchange}-${line}` : phone;
}

/** "stage_moved" as "Stage moved". */
export function activityLabel(action: string | null | undefined): string {
  const words = (action ?? "").replace(/[_.]+/g, " ").trim();
  return words ? words.slice(0, 1).toUpperCase() + words.slice(1) : "Activity";
}
