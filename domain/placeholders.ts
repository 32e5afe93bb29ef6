/**
 * Placeholders in messages: `{{first_name}}`, `{{cf.loan_amount}}`, and with words for when there is nothing to fill in,
 * `{{first_name|there}}`. What was filled in is never read again, so a name that holds braces stays that name.
 */
import { smsPhoneOf } from "./phone.ts";

/** Whom a message is filled in for. What is missing is left blank. */
export interface TemplateContact {
  first_name?: string | null;
  last_name?: string | null;
  /** The name of the company. */
  company?: string | null;
  email?: string | null;
  phone?: string | null;
  city?: string | null;
  /** The name of the status. */
  status?: string | null;
  deal_value_cents?: number | null;
  /** By field key. */
  custom_fields?: Record<string, unknown> | null;
}

export interface TemplateOptions {
  /** The user's own name. */
  my_name?: string | null;
  /** The account's own, in which deals are. */
  currency?: string;
  /** Further names with what they stand for, "user.phone" for one. */
  more?: Readonly<Record<string, string | null | undefined>>;
  /** For what a value is written into, such as HTML. */
  encode?: (value: string) => string;
  /** Shared by texts that make up one message. */
  room?: ReturnType<typeof roomToFill>;
  /** Answers in place of the contact's fields, for any path: workflows read what started them, too. */
  read?: (path: string) => string;
}

export interface TemplateVariable {
  token: string;
  label: string;
  /** "global" for what is the same for every recipient. */
  scope: "recipient" | "global";
  description: string;
}

const variable = (
  name: string,
  label: string,
  description: string,
  scope: TemplateVariable["scope"] = "recipient",
): TemplateVariable => ({ token: `{{${name}}}`, label, scope, description });

/** What users are offered, in this order; custom fields follow. */
export const templateVariables: readonly TemplateVariable[] = [
  variable("first_name", "First name", "Contact first name"),
  variable("last_name", "Last name", "Contact last name (blank if not set)"),
  variable("company", "Company", "Contact company name (blank if unaffiliated)"),
  variable("email", "Email", "Contact email address (blank if not on file)"),
  variable("phone", "Phone", "Contact's SMS-default phone (primary, then secondary)"),
  variable("city", "City", "Contact city (blank if not set)"),
  variable(
    "deal_value",
    "Deal value",
    "Formatted value of the contact's most recent open deal (blank if none)",
  ),
  variable("my_name", "Your name", "Your own display name from Settings → Preferences", "global"),
];

export const PLACEHOLDER = /\{\{\s*([\w.]+)\s*(?:\|([^{}]*))?\}\}/g;
/** Names that others chose, such as those of the fields in a post. */
const PATH_PLACEHOLDER = /\{\{([^{}|]+)(?:\|([^{}]*))?\}\}/g;

const NAMED: Record<string, (contact: TemplateContact, options: TemplateOptions) => unknown> = {
  first_name: (contact) => contact.first_name,
  last_name: (contact) => contact.last_name,
  full_name: ({ first_name, last_name }) =>
    [first_name, last_name].filter(Boolean).join(" ").trim(),
  company: ({ company }) => company,
  company_name: ({ company }) => company,
  email: ({ email }) => email,
  phone: ({ phone }) => phone,
  city: ({ city }) => city,
  status: ({ status }) => status,
  deal_value: ({ deal_value_cents: cents }, { currency }) =>
    cents && cents > 0 ? priceOf(cents, currency) : "",
  my_name: (_, { my_name }) => my_name,
};

/** With the full stop after it, which a value such as "Oak Ltd." has already. */
const withStop = ({ source }: RegExp) => new RegExp(`${source}(\\.(?![\\w.]))?`, "g");
const FILLED = withStop(PLACEHOLDER);
const FILLED_PATH = withStop(PATH_PLACEHOLDER);

/** In letters. A text may name a long value thousands of times, which would fill the memory of everybody's service. */
export const roomToFill = () => ({ left: 2_000_000 });

/** The text with every placeholder replaced. Whatever isn't one stays as it was typed. */
export function fillTemplateVariables(
  text: string,
  contact: TemplateContact,
  options: TemplateOptions = {},
): string {
  const { encode = (value) => value, read, room = roomToFill() } = options;
  return text.replace(
    read ? FILLED_PATH : FILLED,
    (_, name: string, fallback?: string, stop = "") => {
      if (room.left <= 0) return stop;
      const value = read?.(name.trim()) ?? fieldOf(name, contact, options);
      room.left -= value.length;
      const filled = applyTemplateFallback(fallback, value);
      return encode(filled) + (filled.endsWith(".") ? "" : stop);
    },
  );
}

/** Nobody sees it between two braces. */
const JOINER = "\u2060";

/** Somebody else's words in a text that is still to be filled: what they wrote must not draw on the contact's fields. */
export const holdBraces = (text: string): string =>
  text.replace(PLACEHOLDER, (found) => `{${JOINER}${found.slice(1)}`);

/** The same words as they were, for a text that is filled no more. */
export const releaseBraces = (text: string): string => text.replaceAll(`{${JOINER}{`, "{{");

/**
 * For a text that is filled once more when it is sent: it stays as it is where something of the contact's would then be
 * read as a placeholder.
 */
export function fillAhead(
  text: string,
  contact: TemplateContact,
  options?: TemplateOptions,
): string {
  const filled = fillTemplateVariables(text, contact, options);
  return filled.search(PLACEHOLDER) < 0 ? filled : text;
}

export function renderMessageTemplate(
  { subject, body }: { subject: string; body: string },
  contact: TemplateContact,
  options?: TemplateOptions,
): { subject: string; body: string } {
  return {
    subject: fillTemplateVariables(subject, contact, options),
    body: fillTemplateVariables(body, contact, options),
  };
}

/** Only where there is nothing at all: a value of blanks stands as it is. */
function applyTemplateFallback(fallback: string | undefined, value: string): string {
  return value === "" && fallback !== undefined ? fallback.trim() : value;
}

interface ContactRow
  extends Omit<TemplateContact, "company" | "phone" | "status" | "custom_fields"> {
  company_name?: string | null;
  phone?: string | null;
  phone_secondary?: string | null;
  primary_phone?: string | null;
  status?: { name: string } | null;
  custom_field_values?: string | null;
}

/** What a contact's row gives to fill in. */
export function templateContactOf(contact: ContactRow): TemplateContact {
  const { first_name, last_name, email, city, deal_value_cents } = contact;
  return {
    first_name,
    last_name,
    email,
    city,
    deal_value_cents,
    company: contact.company_name,
    phone: smsPhoneOf(contact),
    status: contact.status?.name,
    custom_fields: parseFieldValues(contact.custom_field_values),
  };
}

/** Custom field values as records carry them: JSON text from field key to value. */
export function parseFieldValues(json: string | null | undefined): Record<string, string | null> {
  try {
    const values = JSON.parse(json || "{}") ?? {};
    return Object.fromEntries(
      Object.entries(values).map(([key, value]) => [key, value === null ? null : String(value)]),
    );
  } catch {
    return {};
  }
}

/** Campaigns call the recipient's fields "contact.first_name". */
function fieldOf(given: string, contact: TemplateContact, options: TemplateOptions): string {
  const name = given.replace(/^contact\./i, "");
  if (name.startsWith("cf.")) return textOf(own(contact.custom_fields ?? {}, name.slice(3)));
  const more = own(options.more ?? {}, name.toLowerCase());
  return textOf(more ?? own(NAMED, name.toLowerCase())?.(contact, options));
}

/** Those that stay blank for everybody, as they are misspelt, each once. */
export function blankPlaceholders(text: string): string[] {
  const names = [...text.matchAll(PLACEHOLDER)].flatMap(([, name = "", fallback]) =>
    fallback === undefined ? [name] : [],
  );
  return [...new Set(names)].filter((given) => {
    const name = given.replace(/^contact\./i, "");
    return !name.startsWith("cf.") && !own(NAMED, name.toLowerCase());
  });
}

/** Names come from what users and strangers typed: "constructor" is none of ours. */
const own = <Value>(values: Record<string, Value>, name: string): Value | undefined =>
  Object.hasOwn(values, name) ? values[name] : undefined;

const textOf = (value: unknown) => String(value ?? "");

const priceOf = (cents: number, currency = "USD") =>
  new Intl.NumberFormat("en-US", {
    style: "currency",
    currency,
    currencyDisplay: "narrowSymbol",
    trailingZeroDisplay: "stripIfInteger",
  }).format(cents / 100);
