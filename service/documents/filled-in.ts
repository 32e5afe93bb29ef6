/** The answers that signers have given so far. Later signers agree to these, too, so they see them before signing. */
import type { FilledInField } from "../../domain/api/documents.ts";
import { SIGNING_FIELDS } from "../../domain/signing.ts";
import { type Answers, marksOf } from "./answers.ts";
import { isSignature } from "./fields.ts";
import type { Mark } from "./pdf/stamp.ts";
import type { RequestRow, SignerRow } from "./rows.ts";

export const marksSoFar = (request: RequestRow, signers: SignerRow[]): Mark[] =>
  signers.flatMap((signer) => marksOf(fieldsOf(request, signer), answersOf(signer)));

/** Returns the answers in words. Leaves out signatures, dates of signing, and the signer's own name. */
export const filledInBy = (request: RequestRow, signer: SignerRow): FilledInField[] =>
  fieldsOf(request, signer).flatMap((field) => {
    const answer = answersOf(signer)[field.id];
    const isUsual = isSignature(field) || field.type === "date" || answer === signer.name;
    if (isUsual || !answer || typeof answer === "object") return [];
    const label = field.label?.trim() || SIGNING_FIELDS[field.type].label;
    return [{ label, answer: answer === true ? "Yes" : answer }];
  });

/** Counts the signers with such answers. The number only grows. */
export const countFilledIn = (request: RequestRow, signers: SignerRow[]): number =>
  signers.filter((signer) => filledInBy(request, signer).length > 0).length;

const fieldsOf = ({ fields }: RequestRow, { role }: SignerRow) =>
  fields.filter((field) => field.role === role);

const answersOf = ({ status, answers }: SignerRow): Answers =>
  (status === "signed" && answers) || {};
