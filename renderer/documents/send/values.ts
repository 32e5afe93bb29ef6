/** What somebody fills in to send a document, and what is sent of it. */
import type {
  SignerBody,
  SignerRole,
  SigningField,
  SigningRequestBody,
} from "../../../domain/api/documents.ts";
import { isEmailAddress } from "../../../domain/email-text.ts";
import { BEFORE_SENDING_ROLE } from "../../../domain/signing.ts";
import type { PickedRecord } from "../../records/record-picker.tsx";
import type { Marks } from "../fields/marks.ts";

export interface SignerChoice {
  contact: PickedRecord | null;
  /** Typed in by hand; both stay while one switches. */
  isManual: boolean;
  name: string;
  email: string;
}

export const NO_CHOICE: SignerChoice = { contact: null, isManual: false, name: "", email: "" };

export interface SendValues {
  templateId: string;
  /** Instead of a template: a PDF for this once, and what is placed on it. */
  isOneOff: boolean;
  marks: Marks;
  title: string;
  message: string;
  ordered: boolean;
  /** By their roles. */
  signers: Record<string, SignerChoice>;
  /** By the ids of the fields that are filled in before sending. */
  prefill: Record<string, string | boolean>;
}

/** Those that somebody has to be named for. */
export const signerRoles = ({ roles }: Marks): SignerRole[] =>
  roles.filter(({ is_sender }) => !is_sender);

export const fieldsBefore = ({ fields }: Marks): SigningField[] =>
  fields.filter(({ role }) => role === BEFORE_SENDING_ROLE);

/** Fails in words where somebody is missing. */
function signerBody({ key, label }: SignerRole, choice: SignerChoice): SignerBody {
  if (!choice.isManual) {
    if (!choice.contact) throw new Error(`Choose who signs as ${label}.`);
    return { role: key, contact_id: choice.contact.id };
  }
  const email = choice.email.trim();
  if (!isEmailAddress(email)) throw new Error(`Enter an email address for ${label}.`);
  return { role: key, name: choice.name.trim() || email, email };
}

type Words = Pick<SigningRequestBody, "title" | "message" | "ordered" | "signers" | "prefill">;

export function wordsOf(values: SendValues, marks: Marks): Words {
  const title = values.title.trim();
  return {
    ...(title && { title }),
    message: values.message.trim() || null,
    ordered: values.ordered && marks.roles.length > 1,
    signers: signerRoles(marks).map((role) =>
      signerBody(role, values.signers[role.key] ?? NO_CHOICE),
    ),
    ...(fieldsBefore(marks).length > 0 && { prefill: values.prefill }),
  };
}
