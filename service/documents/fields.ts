/** The signers of a document and the fields that they fill in. */
import { z } from "zod";
import type { PdfPageSize, SignerRole, SigningField } from "../../domain/api/documents.ts";
import {
  BEFORE_SENDING_ROLE,
  SIGNING_FIELDS,
  type SigningFieldType,
  signingFieldKind,
} from "../../domain/signing.ts";
import { name, text } from "../core/http/read.ts";
import { refuse } from "../core/refusal.ts";

const TYPES = Object.keys(SIGNING_FIELDS) as [SigningFieldType, ...SigningFieldType[]];
const fraction = z.number().min(0).max(1);

export const sizeShape = z.object({ width: z.number(), height: z.number() });

export const roleShape = z.object({
  key: name(60),
  label: text(60),
  order: z.int().min(1).max(100),
  is_sender: z.boolean().optional(),
});

export const fieldShape = z.object({
  id: name(60),
  type: z.enum(TYPES),
  role: name(60),
  page: z.int().min(0),
  x: fraction,
  y: fraction,
  w: fraction.positive(),
  h: fraction.positive(),
  required: z.boolean(),
  label: text(120).nullable().default(null),
  options: z.array(text(80)).max(30).optional(),
});

/** Checks the length before the entries, because a request could hold a million of them. */
const limitedList = (max: number, what: string) =>
  z.array(z.unknown()).max(max, `holds more than ${max.toLocaleString("en")} ${what}`);

export const roleList = limitedList(20, "people").pipe(z.array(roleShape).min(1));
export const fieldList = limitedList(1_000, "fields").pipe(z.array(fieldShape));

export interface SigningForm {
  roles: SignerRole[];
  fields: SigningField[];
  pages: PdfPageSize[];
}

/** Refuses a form that nobody could sign. */
export function checkForm({ roles, fields, pages }: SigningForm): void {
  const fail = (what: string) => refuse("INVALID_BODY", what);
  if (new Set(roles.map(({ key }) => key)).size < roles.length) {
    throw fail("Two signers have the same role.");
  }
  if (roles.filter(({ is_sender }) => is_sender).length > 1) {
    throw fail("You can sign a document only once.");
  }
  if (new Set(fields.map(({ id }) => id)).size < fields.length) {
    throw fail("Two fields have the same id.");
  }
  for (const field of fields) {
    const { role, type, page } = field;
    const isFilledBefore = role === BEFORE_SENDING_ROLE;
    if (isFilledBefore && !signingFieldKind(type).beforeSending) {
      throw fail(`${quotedLabel(field)} can't be filled in before sending.`);
    }
    if (!isFilledBefore && !roles.some(({ key }) => key === role)) {
      throw fail(`Nobody fills in ${quotedLabel(field)}.`);
    }
    if (type === "choice" && !field.options?.some((option) => option.trim())) {
      throw fail(`${quotedLabel(field)} has no choices yet.`);
    }
    if (!pages[page]) throw fail(`${quotedLabel(field)} is on a page that this PDF doesn't have.`);
  }
}

/** The field's name in error messages. */
export const quotedLabel = ({ label, type }: Pick<SigningField, "label" | "type">): string =>
  `“${label?.trim() || SIGNING_FIELDS[type].label}”`;

export const isSignature = ({ type }: Pick<SigningField, "type">): boolean =>
  type === "signature" || type === "initials";
