/** Documents for signing. */
import type { PublicLink } from "../../domain/api/billing/documents.ts";
import type {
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
import { group, later } from "../operation.ts";

type Done = { ok: true };

const templates = group("document-templates", {
  list: later<() => SigningTemplate[]>("GET /documents/templates", "templates"),
  get: later<(id: string) => SigningTemplate>("GET /documents/templates/:id", "template"),
  create: later<(template: SigningTemplateBody) => SigningTemplate>(
    "POST /documents/templates",
    "template",
  ),
  update: later<(id: string, changes: SigningTemplateChanges) => SigningTemplate>(
    "PATCH /documents/templates/:id",
    "template",
  ),
  /** What was sent from it stays. */
  remove: later<(id: string) => Done>("DELETE /documents/templates/:id"),
  pdf: later<(id: string) => Uint8Array>(),
  replaceFile: later<(id: string, file: UploadedPdf) => ReplacedPdfReply>(
    "POST /documents/templates/:id/file {file}",
  ),
});

const requests = group("document-requests", {
  list: later<(filter?: SigningRequestFilter) => SigningRequestsReply>("GET /documents/requests"),
  get: later<(id: string) => SigningRequestReply>("GET /documents/requests/:id"),
  send: later<(request: SigningRequestBody) => SigningRequest>(
    "POST /documents/requests",
    "request",
  ),
  /** One signer, or everybody whose turn it is. */
  remind: later<(id: string, signerId?: string) => Done>(
    "POST /documents/requests/:id/remind {signer_id}",
  ),
  void: later<(id: string, reason?: string) => Done>("POST /documents/requests/:id/void {reason}"),
  /** Only takes a closed one off the list. */
  remove: later<(id: string) => Done>("DELETE /documents/requests/:id"),
  link: later<(id: string, signerId: string) => PublicLink>(
    "POST /documents/requests/:id/link {signer_id}",
  ),
  /** Texts the link, to the contact's own number unless another is given. */
  text: later<(id: string, signerId: string, phone?: string) => Done>(
    "POST /documents/requests/:id/text {signer_id, phone}",
  ),
  pdf: later<(id: string) => Uint8Array>(),
  /** These three open the file in the computer's own program for PDFs. */
  openOriginal: later<(id: string, title: string) => Done>(),
  openSigned: later<(id: string, title: string) => Done>(),
  openCertificate: later<(id: string, title: string) => Done>(),
});

export const documents = {
  ...group("documents", { site: later<() => SigningSite>("GET /documents/site") }),
  templates,
  requests,
};
