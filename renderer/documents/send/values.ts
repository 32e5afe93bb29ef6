/** The values of the Send page, and the request that is made from them. */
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
  /** Whether name and email are typed by hand. The contact is kept, too, in case the user switches back. */
  isManual: boolean;
  name: string;
  email: string;
}

export const NO_CHOICE: SignerChoice = { contact: null, isManual: false, name: "", email: "" };

export interface SendValues {
  templateId: string;
  /** Whether a PDF is uploaded instead of using a template. `marks` are its signers and fields. */
  isOneOff: boolean;
  marks: Marks;
  title: string;
  message: string;
  ordered: boolean;
  /** By role. */
  signers: Record<string, SignerChoice>;
  /** What the sender fills in, by the ids of the fields. */
  prefill: Record<string, string | boolean>;
}

/** Returns the roles for which the user has to choose a person. */
export const signerRoles = ({ roles }: Marks): SignerRole[] =>
  roles.filter(({ is_sender }) => !is_sender);

export const fieldsBefore = ({ fields }: Marks): SigningField[] =>
  fields.filter(({ role }) => role === BEFORE_SENDING_ROLE);

/** Throws an error for the user if nobody is chosen. */
function signerBody({ key, label }: SignerRole, choice: SignerChoice): SignerBody {
  if (!choice.isManual) {
    if (!choice.contact) throw new Error(`Choose who signs as ${label}.`);
    return { role: key, contact_id: choice.contact.id };
  }
  const email = choice.email.trim();
  if (!isEmailAddress(email)) throw new Error(`Enter an email address for ${label}.`);
  return { role: key, name: choice.name.trim() || email, email };
}

type RequestFields = Pick<
  SigningRequestBody,
  "title" | "message" | "ordered" | "signers" | "prefill"
>;

export function requestFields(values: SendValues, marks: Marks): RequestFields {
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
