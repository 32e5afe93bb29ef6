/** Documents for signing. */
import type { PublicLink } from "../../domain/api/billing/documents.ts";
import type {
  CheckedPdfReply,
  ReplacedPdfReply,
  SigningRequest,
  SigningRequestBody,
  SigningRequestFilter,
  SigningRequestReply,
  SigningRequestsReply,
  SigningSite,
  SigningTemplate,
  SigningTemplateBody,
  SigningTemplateChanges,
  UploadedPdf,
} from "../../domain/api/documents.ts";
import { group, passed, request } from "../operation.ts";

type Done = { ok: true };

const templates = group("document-templates", {
  list: passed<() => SigningTemplate[]>("GET /documents/templates", "templates"),
  get: passed<(id: string) => SigningTemplate>("GET /documents/templates/:id", "template"),
  create: passed<(template: SigningTemplateBody) => SigningTemplate>(
    "POST /documents/templates",
    "template",
  ),
  update: passed<
    (id: string, changes: SigningTemplateChanges & { updated_at: string }) => SigningTemplate
  >("PATCH /documents/templates/:id", "template"),
  /** What was sent from it stays. */
  remove: passed<(id: string) => Done>("DELETE /documents/templates/:id"),
  pdf: request<(id: string) => Uint8Array>(),
  replaceFile: passed<(id: string, file: UploadedPdf) => ReplacedPdfReply>(
    "POST /documents/templates/:id/file {file}",
  ),
});

const requests = group("document-requests", {
  list: passed<(filter?: SigningRequestFilter) => SigningRequestsReply>("GET /documents/requests"),
  get: passed<(id: string) => SigningRequestReply>("GET /documents/requests/:id"),
  send: passed<(request: SigningRequestBody) => SigningRequest>(
    "POST /documents/requests",
    "request",
  ),
  /** One signer, or everybody whose turn it is. With an address, a signer typed in by hand is reached there from now on. */
  remind: passed<(id: string, signerId?: string, email?: string) => Done>(
    "POST /documents/requests/:id/remind {signer_id, email}",
  ),
  void: passed<(id: string, reason?: string) => Done>("POST /documents/requests/:id/void {reason}"),
  /** Only takes a closed one off the list. */
  remove: passed<(id: string) => Done>("DELETE /documents/requests/:id"),
  show: passed<(id: string) => Done>("POST /documents/requests/:id/show"),
  link: passed<(id: string, signerId: string) => PublicLink>(
    "POST /documents/requests/:id/link {signer_id}",
  ),
  /** Texts the link, to the contact's own number unless another is given. */
  text: passed<(id: string, signerId: string, phone?: string) => Done>(
    "POST /documents/requests/:id/text {signer_id, phone}",
  ),
  /** As it was sent, or signed by everybody. */
  pdf: request<(id: string, what?: "file" | "signed") => Uint8Array>(),
  /** These three open the file in the computer's own program for PDFs. */
  openOriginal: request<(id: string, title: string) => Done>(),
  openSigned: request<(id: string, title: string) => Done>(),
  openCertificate: request<(id: string, title: string) => Done>(),
});

export const documents = {
  ...group("documents", {
    site: passed<() => SigningSite>("GET /documents/site"),
    /** Refuses a file that can't be signed, before anything is placed on it. */
    check: passed<(file: UploadedPdf) => CheckedPdfReply>("POST /documents/check {file}"),
  }),
  templates,
  requests,
};
