/** What a visitor has filled in, checked against the form. */
import type { LeadFormField } from "../../../domain/api/campaigns/forms.ts";
import type { CountryCode } from "../../../domain/countries.ts";
import { isEmailAddress } from "../../../domain/email-text.ts";
import { readPhone } from "../../../domain/phone.ts";
import { readDay } from "../../../domain/typed.ts";

export type Answers = Record<string, string>;

export const LONGEST_ANSWER = 5_000;
export const TICKED = "Yes";

/** A few short choices are seen at once. */
export const isShortChoice = ({ options = [] }: LeadFormField): boolean =>
  options.length <= 6 && options.every((option) => option.length <= 24);

const isAsked = ({ type }: LeadFormField) => type !== "section";

export function readAnswers(fields: LeadFormField[], given: Record<string, string>): Answers {
  return Object.fromEntries(
    fields.filter(isAsked).map(({ key, type, default: otherwise = "" }) => {
      const answer = (Object.hasOwn(given, key) ? (given[key] ?? "") : "").trim();
      if (type === "checkbox") return [key, answer ? TICKED : ""];
      return [key, type === "hidden" ? (answer || otherwise).slice(0, 500) : answer];
    }),
  );
}

/** By the field's key, in words that stand below it. */
export function faultsIn(
  fields: LeadFormField[],
  answers: Answers,
  country: CountryCode,
): Record<string, string> {
  const faults = fields.flatMap((field): [string, string][] => {
    const fault = isAsked(field) && faultOf(field, answers[field.key] ?? "", country);
    return fault ? [[field.key, fault]] : [];
  });
  return Object.fromEntries(faults);
}

function faultOf(field: LeadFormField, answer: string, country: CountryCode): string | undefined {
  const { type, required, options = [] } = field;
  if (type === "hidden") return undefined;
  if (!answer) {
    if (!required) return undefined;
    return type === "checkbox" ? "Please tick this box." : "Please fill this in.";
  }
  if (answer.length > LONGEST_ANSWER) {
    return `Please keep this below ${LONGEST_ANSWER.toLocaleString("en")} characters.`;
  }
  if (type === "email" && !isEmailAddress(answer)) return "This isn't an email address.";
  if (type === "phone" && !readPhone(answer, country)) return "This isn't a phone number.";
  if (type === "date" && !readDay(answer)) return "This isn't a date.";
  if (type === "select" && !options.includes(answer)) return "Please pick one of these.";
  return undefined;
}

export interface Person {
  name: string;
  email: string | null;
  phone: string | null;
}

/** Who it is; a first and a last name may be asked for each by itself. */
export function personIn(fields: LeadFormField[], answers: Answers): Person {
  const of = (type: LeadFormField["type"]) =>
    fields.flatMap((field) => (field.type === type && answers[field.key]) || [])[0] ?? null;
  const names = fields.filter(isName).map(({ key }) => answers[key]);
  return { name: names.filter(Boolean).join(" "), email: of("email"), phone: of("phone") };
}

export const isName = ({ type, label }: LeadFormField): boolean =>
  type === "text" &&
  /\bname\b/i.test(label) &&
  !/\b(company|business|organi[sz]ation|shop|pet|project)\b/i.test(label);
