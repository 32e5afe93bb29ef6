/**
 * What the desktop and the account service tell each other about documents to sign. Boxes are fractions of the page as
 * it is shown, turned and cropped, from its top left corner.
 */
import type { SigningFieldType } from "../signing.ts";
import type { SendBody } from "./billing/documents.ts";
import type { Reach } from "./calendar.ts";

export interface SignerRole {
  /** No two of a document are the same. */
  key: string;
  label: string;
  /** From 1; the sender comes last. */
  order: number;
  /** The user signs it too. */
  is_sender?: boolean;
}

export interface SigningField {
  id: string;
  type: SigningFieldType;
  /** The key of the role that fills it in, or `BEFORE_SENDING_ROLE`. */
  role: string;
  /** From 0. */
  page: number;
  x: number;
  y: number;
  w: number;
  h: number;
  required: boolean;
  /** What it asks. */
  label: string | null;
  /** Of a choice. */
  options?: string[];
}

/** As it is shown, in points. */
export interface PdfPageSize {
  width: number;
  height: number;
}

export interface SigningTemplate {
  id: string;
  name: string;
  /** Of the e-mail that invites to sign. */
  message: string | null;
  pages: PdfPageSize[];
  roles: SignerRole[];
  fields: SigningField[];
  updated_at: string;
}

export interface SigningTemplateReply {
  template: SigningTemplate;
}

/** By their names. */
export interface SigningTemplatesReply {
  templates: SigningTemplate[];
}

export interface UploadedPdf {
  name: string;
  /** Base64, with or without the head of a data URL. */
  b64: string;
}

export interface SigningTemplateChanges {
  name?: string;
  message?: string | null;
  roles?: SignerRole[];
  fields?: SigningField[];
  /** Of the template that the user began from. Where somebody else has changed it since, it is refused with "CHANGED". */
  updated_at?: string;
}

export interface SigningTemplateBody {
  name: string;
  message: string | null;
  file: UploadedPdf;
  roles: SignerRole[];
  fields: SigningField[];
}

/** A PDF that can be sent for signing. */
export interface CheckedPdfReply {
  pages: PdfPageSize[];
}

export interface ReplacedPdfReply {
  template: SigningTemplate;
  /** How many fields were on pages that the new file doesn't have. */
  dropped_fields: number;
  /** Those fields. */
  dropped: SigningField[];
}

/** A document that has expired is cancelled too, and says so in its reason. */
export type SigningStatus = "sent" | "completed" | "declined" | "voided";

export interface SigningRequest {
  id: string;
  title: string;
  status: SigningStatus;
  signer_names: string;
  /** When the first signer's link reached a mail server or a phone; null while none has. */
  sent_at: string | null;
  completed_at: string | null;
  signed_count: number;
  signer_count: number;
}

export interface SigningRequestFilter {
  /** Words of its title, or of a signer's name or address. */
  q?: string;
  status?: SigningStatus;
  /** One of its signers. */
  contact_id?: string;
  /** 50 where it is left out, at most 200. */
  limit?: number;
  offset?: number;
}

/** The newest first. */
export interface SigningRequestsReply {
  requests: SigningRequest[];
  has_more: boolean;
  /** All that the filter finds. */
  total: number;
}

/** What a signer wrote into the document, beside their signature. */
export interface FilledIn {
  label: string;
  answer: string;
}

export interface RequestSigner {
  id: string;
  name: string;
  /** Empty for a contact who has none. */
  email: string;
  /** The key of the role. */
  role: string;
  role_label: string;
  is_sender: boolean;
  /** Null for one typed in by hand. */
  contact_id: string | null;
  status: "pending" | "signed" | "declined";
  /** When the last e-mail to them was accepted; null until it is their turn. */
  notified_at: string | null;
  viewed_at: string | null;
  signed_at: string | null;
  declined_at: string | null;
  decline_reason: string | null;
  /** Not told by older services. */
  filled_in?: FilledIn[];
  /**
   * Where it can be signed from here: by the user in their turn, and by anyone whose turn it is while links open on this
   * computer only.
   */
  sign_url: string | null;
}

export interface SigningEvent {
  at: string;
  event:
    | "created"
    | "sent"
    | "reminded"
    | "email_failed"
    | "texted"
    | "readdressed"
    | "viewed"
    | "signed"
    | "declined"
    | "completed"
    | "copy_sent"
    | "voided"
    | "expired";
  /** The words to show. */
  label: string;
  who: string | null;
  ip: string | null;
  /** Why it failed. */
  detail: string | null;
  signer_id: string | null;
}

export interface SigningRequestReply {
  request: SigningRequest & {
    message: string | null;
    pages: PdfPageSize[];
    /** Whether they sign one after another. */
    ordered: boolean;
    /** The last moment at which it can be signed. */
    expires_at: string;
    /** Whether the signed copy and the certificate are there. They follow some seconds after the last signature. */
    has_signed_file: boolean;
    /** Why it takes longer than that. */
    sealing_problem: string | null;
    voided_at: string | null;
    void_reason: string | null;
    /** SHA-256 in hex. */
    original_sha256: string;
    signed_sha256: string | null;
  };
  /** In the order in which they sign. */
  signers: RequestSigner[];
  /** The oldest first. */
  events: SigningEvent[];
  /** Whom the links reach. Nobody is invited by mail unless that is everybody. */
  reach: Reach;
}

/** A contact, or somebody typed in by hand. */
export type SignerBody =
  { role: string; contact_id: string } | { role: string; name: string; email: string };

type SignedDocument =
  { template_id: string } | { file: UploadedPdf; roles: SignerRole[]; fields: SigningField[] };

export type SigningRequestBody = Pick<SendBody, "send_via" | "from_email"> &
  SignedDocument & {
    /** Left out, the name of the template or file. */
    title?: string;
    message: string | null;
    ordered: boolean;
    /** One for each role but the sender's. */
    signers: SignerBody[];
    /** What the sender has filled in, by the ids of the fields. A checkbox is true or false. */
    prefill?: Record<string, string | boolean>;
  };

/** What the page tells before anything is sent. */
export interface SigningSite {
  /** Whom the links will reach. Nobody is invited by mail unless that is everybody. */
  reach: Reach;
  /** The service's own address, from which it can go out too; null without a mail server. */
  own_sender: string | null;
}
