/** Reads and checks what a visitor has filled in. */
import type { LeadFormField } from "../../../domain/api/campaigns/forms.ts";
import { isEmailAddress } from "../../../domain/email-text.ts";
import { CONTACT_FIELDS } from "../../../domain/fields/contacts.ts";
import { readDay } from "../../../domain/typed.ts";
import type { NewGuest } from "../../calendar/guests.ts";
import { type NamePart, nameParts } from "./name-fields.ts";

export type Answers = Record<string, string>;

export const MAX_ANSWER_LENGTH = 5_000;
export const CHECKED = "Yes";

/** Browsers remove spaces at both ends and double ones, so the options are compared without them. */
export const choicesOf = ({ options = [] }: LeadFormField): string[] => [
  ...new Set(options.map(withSingleSpaces).filter(Boolean)),
];

const withSingleSpaces = (text: string) => text.trim().replace(/\s+/g, " ");

const isAsked = ({ type }: LeadFormField) => type !== "section";

export function readAnswers(fields: LeadFormField[], given: Record<string, string>): Answers {
  return Object.fromEntries(
    fields.filter(isAsked).map(({ key, type, default: defaultAnswer = "" }) => {
      const answer = (Object.hasOwn(given, key) ? (given[key] ?? "") : "").trim();
      if (type === "checkbox") return [key, answer ? CHECKED : ""];
      if (type === "select") return [key, withSingleSpaces(answer)];
      return [key, type === "hidden" ? (answer || defaultAnswer).slice(0, 500) : answer];
    }),
  );
}

/** Returns the faults by field key, because the page shows them below the fields. */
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
  if (answer.length > MAX_ANSWER_LENGTH) {
    return `Please keep this below ${MAX_ANSWER_LENGTH.toLocaleString("en")} characters.`;
  }
  if (type === "email" && !isEmailAddress(answer)) return "This isn't an email address.";
  // A phone number in an unknown format is stored as typed.
  if (type === "phone" && !isLikePhone(answer)) return "This isn't a phone number.";
  if (type === "date" && !readDay(answer)) return "This isn't a date.";
  if (type === "select" && !choicesOf(field).includes(answer)) return "Please pick one of these.";
  return undefined;
}

const isLikePhone = (answer: string) =>
  /\d/.test(answer) && answer.length <= CONTACT_FIELDS.phone.maxLength;

export function personIn(fields: LeadFormField[], answers: Answers): NewGuest {
  const answerOfType = (type: LeadFormField["type"]) =>
    fields.flatMap((field) => (field.type === type && answers[field.key]) || [])[0] ?? null;
  const nameAnswers = Object.fromEntries(
    Array.from(nameParts(fields), ([key, part]) => [part, answers[key]?.trim()]),
  ) as Partial<Record<NamePart, string>>;
  const name = nameAnswers.name || [nameAnswers.first, nameAnswers.last].filter(Boolean).join(" ");
  const parts = nameAnswers.first
    ? { first_name: nameAnswers.first, last_name: nameAnswers.last || null }
    : undefined;
  return { name, parts, email: answerOfType("email"), phone: answerOfType("phone") };
}
