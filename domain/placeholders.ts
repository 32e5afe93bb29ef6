/**
 * Fills in placeholders in messages: `{{first_name}}`, `{{cf.loan_amount}}`, or `{{first_name|there}}` with a text for
 * missing values. Values are never searched for placeholders, so a name that contains braces stays as it is.
 */
import { isEnglish } from "./letter-language.ts";
import { closeGaps, GAP } from "./missing-values.ts";
import { hasOwnFirstName } from "./names.ts";
import { smsPhoneOf } from "./phone.ts";
import { englishOf } from "./typed.ts";

/** The contact whose values are filled in. Missing values become empty. */
export interface TemplateContact {
  first_name?: string | null;
  last_name?: string | null;
  company?: string | null;
  email?: string | null;
  phone?: string | null;
  city?: string | null;
  status?: string | null;
  deal_value_cents?: number | null;
  /** Values by field key. */
  custom_fields?: Record<string, unknown> | null;
}

export interface TemplateOptions {
  my_name?: string | null;
  /** The account's own currency, which all deals use. */
  currency?: string;
  /** The account's country, which decides how days are written. */
  country?: string;
  /** Values for more names, such as "user.phone". */
  more?: Readonly<Record<string, string | null | undefined>>;
  /** Encodes each value for the surrounding text, such as HTML. */
  encode?: (value: string) => string;
  /** For addresses and data, in which each blank and comma has a meaning. Values are filled in as they are stored. */
  isData?: boolean;
  /** Is shared by all texts of one message. */
  limit?: ReturnType<typeof newFillLimit>;
  /**
   * Replaces the contact's fields, and reads any path. Workflows use it, because they can also read their trigger. `text`
   * is the message.
   */
  read?: (path: string, isData: boolean, text: string) => string;
}

export interface TemplateVariable {
  token: string;
  label: string;
  /** "global" variables are the same for all recipients. */
  scope: "recipient" | "global";
  description: string;
}

const variable = (
  name: string,
  label: string,
  description: string,
  scope: TemplateVariable["scope"] = "recipient",
): TemplateVariable => ({ token: `{{${name}}}`, label, scope, description });

/** The placeholders that users can choose, in this order. Custom fields follow. */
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
/** Also allows names from outside, such as the field names of a webhook. */
const PATH_PLACEHOLDER = /\{\{([^{}|]+)(?:\|([^{}]*))?\}\}/g;

const VARIABLES: Record<string, (contact: TemplateContact, options: TemplateOptions) => unknown> = {
  first_name: (contact, { isData }) =>
    isData || hasOwnFirstName(contact) ? contact.first_name : "",
  last_name: (contact) => contact.last_name,
  // "Dear Mrs Burke" is right, but "Dear Mrs" isn't.
  full_name: (contact, options) =>
    contact.last_name
      ? `${contact.first_name ?? ""} ${contact.last_name}`.trim()
      : VARIABLES.first_name?.(contact, options),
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

/** Includes a full stop after the placeholder, so that "Oak Ltd." gets no second one. */
const withFullStop = ({ source }: RegExp) => new RegExp(`${source}(\\.(?![\\w.]))?`, "g");
const FILLED = withFullStop(PLACEHOLDER);
const FILLED_PATH = withFullStop(PATH_PLACEHOLDER);

/**
 * Limits the length of all values, in characters. A text could name a long value thousands of times and use up the
 * memory of a shared service.
 */
export const newFillLimit = () => ({ left: 2_000_000 });

/** Replaces all placeholders. Other text stays unchanged, except beside a missing value (`closeGaps`). */
export function fillTemplateVariables(
  text: string,
  contact: TemplateContact,
  options: TemplateOptions = {},
): string {
  const { encode = (value) => value, read, limit = newFillLimit() } = options;
  const filled = text.replace(
    read ? FILLED_PATH : FILLED,
    (_, name: string, fallback: string | undefined, stop = "", at: number) => {
      if (limit.left <= 0) return stop;
      const isInLink = !options.isData && isInAddress(text, at);
      const isData = options.isData || isInLink;
      const found =
        read?.(name.trim(), isData, text) ?? fieldOf(name, contact, { ...options, isData }, text);
      limit.left -= found.length;
      const filledIn = applyTemplateFallback(fallback, found);
      // A link would end at a blank.
      const value = isInLink ? filledIn.replace(/\s+/g, "%20") : filledIn;
      if (value === "" && !isData) return GAP + stop;
      return encode(value) + (value.endsWith(".") ? "" : stop);
    },
  );
  return filled.includes(GAP) ? closeGaps(filled) : filled;
}

const MAX_ADDRESS_LENGTH = 500;

/** Returns whether the placeholder at this position belongs to a typed web address. */
function isInAddress(text: string, at: number): boolean {
  const before = text.slice(Math.max(0, at - MAX_ADDRESS_LENGTH), at).replace(PLACEHOLDER, "");
  return /https?:\/\/|www\./i.test(before.split(/[\s<>"]/).at(-1) ?? "");
}

/** An invisible character that separates the two braces. */
const JOINER = "\u2060";

/** Protects a stranger's words within a template, so that they can't read the contact's fields. */
export const protectBraces = (text: string): string =>
  text.replace(PLACEHOLDER, (found) => `{${JOINER}${found.slice(1)}`);

/** Removes the protection of `protectBraces`. */
export const unprotectBraces = (text: string): string => text.replaceAll(`{${JOINER}{`, "{{");

/**
 * Fills in a text that will be filled in again when it is sent. Returns it unchanged if a value contains a placeholder,
 * because that would be filled in too.
 */
export function fillIfSafe(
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

/** A value of spaces counts as a value. */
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

/** Reads the JSON text in which records have the values of their custom fields. */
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

/** Campaigns write "contact.first_name" for "first_name". */
function fieldOf(
  given: string,
  contact: TemplateContact,
  options: TemplateOptions,
  text: string,
): string {
  const name = given.replace(/^contact\./i, "");
  if (name.startsWith("cf.")) {
    const value = textOf(ownProperty(contact.custom_fields ?? {}, name.slice(3)));
    return !options.isData && isDay(value) && isEnglish(text)
      ? dayInWords(value, options.country)
      : value;
  }
  const more = ownProperty(options.more ?? {}, name.toLowerCase());
  return textOf(more ?? ownProperty(VARIABLES, name.toLowerCase())?.(contact, options));
}

/** Finds misspelt placeholders, which would stay empty for everybody. */
export function unknownPlaceholders(text: string): string[] {
  const names = [...text.matchAll(PLACEHOLDER)].flatMap(([, name = "", fallback]) =>
    fallback === undefined ? [name] : [],
  );
  return [...new Set(names)].filter((given) => {
    const name = given.replace(/^contact\./i, "");
    return !name.startsWith("cf.") && !ownProperty(VARIABLES, name.toLowerCase());
  });
}

/** Reads only the object's own properties, because users and strangers could type "constructor". */
const ownProperty = <Value>(values: Record<string, Value>, name: string): Value | undefined =>
  Object.hasOwn(values, name) ? values[name] : undefined;

const textOf = (value: unknown) => String(value ?? "");

const isDay = (value: string): boolean =>
  /^\d{4}-\d\d-\d\d$/.test(value) && !Number.isNaN(Date.parse(value));

/** Writes "Saturday, March 20, 2027" for 2027-03-20. */
const dayInWords = (day: string, country = "US"): string =>
  new Date(day).toLocaleDateString(englishOf(country), { dateStyle: "full", timeZone: "UTC" });

export const priceOf = (cents: number, currency = "USD"): string =>
  new Intl.NumberFormat("en-US", {
    style: "currency",
    currency,
    currencyDisplay: "narrowSymbol",
    trailingZeroDisplay: "stripIfInteger",
  }).format(cents / 100);
