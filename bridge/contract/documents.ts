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
import { forward, group, request } from "../operation.ts";

type Done = { ok: true };

const templates = group("document-templates", {
  list: forward<() => SigningTemplate[]>("GET /documents/templates", "templates"),
  get: forward<(id: string) => SigningTemplate>("GET /documents/templates/:id", "template"),
  create: forward<(template: SigningTemplateBody) => SigningTemplate>(
    "POST /documents/templates",
    "template",
  ),
  update: forward<
    (id: string, changes: SigningTemplateChanges & { updated_at: string }) => SigningTemplate
  >("PATCH /documents/templates/:id", "template"),
  /** Documents that were sent from it stay. */
  remove: forward<(id: string) => Done>("DELETE /documents/templates/:id"),
  pdf: request<(id: string) => Uint8Array>(),
  replaceFile: forward<(id: string, file: UploadedPdf) => ReplacedPdfReply>(
    "POST /documents/templates/:id/file {file}",
  ),
});

const requests = group("document-requests", {
  list: forward<(filter?: SigningRequestFilter) => SigningRequestsReply>("GET /documents/requests"),
  get: forward<(id: string) => SigningRequestReply>("GET /documents/requests/:id"),
  send: forward<(request: SigningRequestBody) => SigningRequest>(
    "POST /documents/requests",
    "request",
  ),
  /** Without a signer, reminds everybody whose turn it is. `email` is a new address for a signer who is no contact. */
  remind: forward<(id: string, signerId?: string, email?: string) => Done>(
    "POST /documents/requests/:id/remind {signer_id, email}",
  ),
  void: forward<(id: string, reason?: string) => Done>(
    "POST /documents/requests/:id/void {reason}",
  ),
  /** Removes a closed request from the list. */
  remove: forward<(id: string) => Done>("DELETE /documents/requests/:id"),
  show: forward<(id: string) => Done>("POST /documents/requests/:id/show"),
  link: forward<(id: string, signerId: string) => PublicLink>(
    "POST /documents/requests/:id/link {signer_id}",
  ),
  /** Without a number, uses the contact's own. */
  text: forward<(id: string, signerId: string, phone?: string) => Done>(
    "POST /documents/requests/:id/text {signer_id, phone}",
  ),
  pdf: request<(id: string, what?: "file" | "signed") => Uint8Array>(),
  /** These three open the PDF in the computer's program. */
  openOriginal: request<(id: string, title: string) => Done>(),
  openSigned: request<(id: string, title: string) => Done>(),
  openCertificate: request<(id: string, title: string) => Done>(),
});

export const documents = {
  ...group("documents", {
    site: forward<() => SigningSite>("GET /documents/site"),
    /** Refuses files that can't be signed. */
    check: forward<(file: UploadedPdf) => CheckedPdfReply>("POST /documents/check {file}"),
  }),
  templates,
  requests,
};
