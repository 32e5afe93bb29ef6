/** What a visitor has filled in, checked against the form. */
import type { LeadFormField } from "../../../domain/api/campaigns/forms.ts";
import { isEmailAddress } from "../../../domain/email-text.ts";
import { CONTACT_FIELDS } from "../../../domain/fields/contacts.ts";
import { readDay } from "../../../domain/typed.ts";
import type { NewGuest } from "../../calendar/guests.ts";
import { type NamePart, nameParts } from "./names.ts";

export type Answers = Record<string, string>;

export const LONGEST_ANSWER = 5_000;
export const TICKED = "Yes";

/** As browsers send them back: with single blanks, and none around them. */
export const choicesOf = ({ options = [] }: LeadFormField): string[] => [
  ...new Set(options.map(squeezed).filter(Boolean)),
];

const squeezed = (text: string) => text.trim().replace(/\s+/g, " ");

const isAsked = ({ type }: LeadFormField) => type !== "section";

export function readAnswers(fields: LeadFormField[], given: Record<string, string>): Answers {
  return Object.fromEntries(
    fields.filter(isAsked).map(({ key, type, default: otherwise = "" }) => {
      const answer = (Object.hasOwn(given, key) ? (given[key] ?? "") : "").trim();
      if (type === "checkbox") return [key, answer ? TICKED : ""];
      if (type === "select") return [key, squeezed(answer)];
      return [key, type === "hidden" ? (answer || otherwise).slice(0, 500) : answer];
    }),
  );
}

/** By the field's key, in words that stand below it. */
export function faultsIn(fields: LeadFormField[], answers: Answers): Record<string, string> {
  const faults = fields.flatMap((field): [string, string][] => {
    const fault = isAsked(field) && faultOf(field, answers[field.key] ?? "");
    return fault ? [[field.key, fault]] : [];
  });
  return Object.fromEntries(faults);
}

function faultOf(field: LeadFormField, answer: string): string | undefined {
  const { type, required } = field;
  if (type === "hidden") return undefined;
  if (!answer) {
    if (!required) return undefined;
    return type === "checkbox" ? "Please tick this box." : "Please fill this in.";
  }
  if (answer.length > LONGEST_ANSWER) {
    return `Please keep this below ${LONGEST_ANSWER.toLocaleString("en")} characters.`;
  }
  if (type === "email" && !isEmailAddress(answer)) return "This isn't an email address.";
  // One that isn't understood is kept as typed.
  if (type === "phone" && !isLikePhone(answer)) return "This isn't a phone number.";
  if (type === "date" && !readDay(answer)) return "This isn't a date.";
  if (type === "select" && !choicesOf(field).includes(answer)) return "Please pick one of these.";
  return undefined;
}

const isLikePhone = (answer: string) =>
  /\d/.test(answer) && answer.length <= CONTACT_FIELDS.phone.longest;

/** Who it is; a first and a last name that were asked for each by itself stay apart. */
export function personIn(fields: LeadFormField[], answers: Answers): NewGuest {
  const of = (type: LeadFormField["type"]) =>
    fields.flatMap((field) => (field.type === type && answers[field.key]) || [])[0] ?? null;
  const told = Object.fromEntries(
    Array.from(nameParts(fields), ([key, part]) => [part, answers[key]?.trim()]),
  ) as Partial<Record<NamePart, string>>;
  const name = told.name || [told.first, told.last].filter(Boolean).join(" ");
  const parts = told.first ? { first_name: told.first, last_name: told.last || null } : undefined;
  return { name, parts, email: of("email"), phone: of("phone") };
}
