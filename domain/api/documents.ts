/**
 * Documents for signing. The positions of fields are fractions of the page as it is shown, after rotation and cropping,
 * from its top left corner.
 */
import type { SigningFieldType } from "../signing.ts";
import type { SendBody } from "./billing/documents.ts";
import type { Reach } from "./calendar.ts";

export interface SignerRole {
  /** Unique within a document. */
  key: string;
  label: string;
  /** Starts at 1. The sender signs last. */
  order: number;
  is_sender?: boolean;
}

export interface SigningField {
  id: string;
  type: SigningFieldType;
  /** The key of the role that fills in the field, or `BEFORE_SENDING_ROLE`. */
  role: string;
  /** Starts at 0. */
  page: number;
  x: number;
  y: number;
  w: number;
  h: number;
  required: boolean;
  label: string | null;
  /** Only for choices. */
  options?: string[];
}

/** The size of the page as it is shown, in points. */
export interface PdfPageSize {
  width: number;
  height: number;
}

export interface SigningTemplate {
  id: string;
  name: string;
  /** The text of the email that invites people to sign. */
  message: string | null;
  pages: PdfPageSize[];
  roles: SignerRole[];
  fields: SigningField[];
  updated_at: string;
}

export interface SigningTemplateReply {
  template: SigningTemplate;
}

/** Sorted by name. */
export interface SigningTemplatesReply {
  templates: SigningTemplate[];
}

export interface UploadedPdf {
  name: string;
  /** Base64, with or without the prefix of a data URL. */
  b64: string;
}

export interface SigningTemplateChanges {
  name?: string;
  message?: string | null;
  roles?: SignerRole[];
  fields?: SigningField[];
  /**
   * The version of the template that the user has edited. If somebody else has changed it since, the request is refused
   * with the code "CHANGED".
   */
  updated_at?: string;
}

export interface SigningTemplateBody {
  name: string;
  message: string | null;
  file: UploadedPdf;
  roles: SignerRole[];
  fields: SigningField[];
}

export interface CheckedPdfReply {
  pages: PdfPageSize[];
}

export interface ReplacedPdfReply {
  template: SigningTemplate;
  /** How many fields were removed, because the new file doesn't have their page. */
  dropped_fields: number;
  dropped: SigningField[];
}

/** An expired document has the status "voided" too. Its reason says that it has expired. */
export type SigningStatus = "sent" | "completed" | "declined" | "voided";

export interface SigningRequest {
  id: string;
  title: string;
  status: SigningStatus;
  signer_names: string;
  /** When the link of the first signer was sent. Null until a mail server or phone provider has accepted it. */
  sent_at: string | null;
  completed_at: string | null;
  signed_count: number;
  signer_count: number;
}

export interface SigningRequestFilter {
  /** Words of the title, or of a signer's name or address. */
  q?: string;
  status?: SigningStatus;
  /** Finds documents that this contact signs. */
  contact_id?: string;
  /** 50 by default, at most 200. */
  limit?: number;
  offset?: number;
}

/** Newest first. */
export interface SigningRequestsReply {
  requests: SigningRequest[];
  has_more: boolean;
  total: number;
}

/** A value that a signer entered into the document, besides the signature. */
export interface FilledInField {
  label: string;
  answer: string;
}

export interface RequestSigner {
  id: string;
  name: string;
  /** Empty if the contact has no address. */
  email: string;
  role: string;
  role_label: string;
  is_sender: boolean;
  /** Null for a person whom the user typed in. */
  contact_id: string | null;
  status: "pending" | "signed" | "declined";
  /** When the last email to the signer was accepted. Null until it is their turn. */
  notified_at: string | null;
  viewed_at: string | null;
  signed_at: string | null;
  declined_at: string | null;
  decline_reason: string | null;
  /** Older services leave it out. */
  filled_in?: FilledInField[];
  /**
   * The link, when the document can be signed on this computer. The user gets it at their turn. While links open only
   * on this computer, everybody whose turn it is gets it.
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
    ordered: boolean;
    /** Nobody can sign after this time. */
    expires_at: string;
    /** Whether the signed copy and the certificate exist. They are created some seconds after the last signature. */
    has_signed_file: boolean;
    /** Why the signed copy couldn't be created yet. */
    sealing_problem: string | null;
    voided_at: string | null;
    void_reason: string | null;
    /** SHA-256 in hex. */
    original_sha256: string;
    signed_sha256: string | null;
  };
  /** In signing order. */
  signers: RequestSigner[];
  /** Oldest first. */
  events: SigningEvent[];
  /** From where the links can be opened. Invitations are emailed only if it is everybody. */
  reach: Reach;
}

/** A contact, or a person whom the user typed in. */
export type SignerBody =
  { role: string; contact_id: string } | { role: string; name: string; email: string };

type SignedDocument =
  { template_id: string } | { file: UploadedPdf; roles: SignerRole[]; fields: SigningField[] };

export type SigningRequestBody = Pick<SendBody, "send_via" | "from_email"> &
  SignedDocument & {
    /** The default is the name of the template or file. */
    title?: string;
    message: string | null;
    ordered: boolean;
    /** One for each role except the sender's. */
    signers: SignerBody[];
    /** The values that the sender has filled in, by field id. A checkbox is true or false. */
    prefill?: Record<string, string | boolean>;
  };

export interface SigningSite {
  /** From where the links will open. Invitations are emailed only if it is everybody. */
  reach: Reach;
  /** The service's own address, which can send the invitations too. Null when the service has no mail server. */
  own_sender: string | null;
}
