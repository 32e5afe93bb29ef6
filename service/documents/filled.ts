/** What signers have filled in so far. Who signs after them signs that, too, and so sees it before. */
import type { FilledIn } from "../../domain/api/documents.ts";
import { SIGNING_FIELDS } from "../../domain/signing.ts";
import { type Answers, marksOf } from "./answers.ts";
import { isSignature } from "./fields.ts";
import type { Mark } from "./pdf/stamp.ts";
import type { RequestRow, SignerRow } from "./rows.ts";

export const marksSoFar = (request: RequestRow, signers: SignerRow[]): Mark[] =>
  signers.flatMap((signer) => marksOf(fieldsOf(request, signer), answersOf(signer)));

/** In words, without what everybody gives: the signature, its day, and the name as it was known. */
export const filledInBy = (request: RequestRow, signer: SignerRow): FilledIn[] =>
  fieldsOf(request, signer).flatMap((field) => {
    const answer = answersOf(signer)[field.id];
    const isUsual = isSignature(field) || field.type === "date" || answer === signer.name;
    if (isUsual || !answer || typeof answer === "object") return [];
    const label = field.label?.trim() || SIGNING_FIELDS[field.type].label;
    return [{ label, answer: answer === true ? "Yes" : answer }];
  });

/** How many have added something that others should know of: it only grows. */
export const countFilledIn = (request: RequestRow, signers: SignerRow[]): number =>
  signers.filter((signer) => filledInBy(request, signer).length > 0).length;

const fieldsOf = ({ fields }: RequestRow, { role }: SignerRow) =>
  fields.filter((field) => field.role === role);

const answersOf = ({ status, answers }: SignerRow): Answers =>
  (status === "signed" && answers) || {};
