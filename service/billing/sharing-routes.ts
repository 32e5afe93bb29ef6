/** The endpoints by which customers get documents: as PDF, by email, and by public link. */
import type { PublicLink, SendReply } from "../../domain/api/billing/documents.ts";
import { pdfName } from "../../domain/papers.ts";
import type { App } from "../core/area.ts";
import { pdfReply } from "../core/http/pdf-reply.ts";
import { reachOf } from "../core/http/public-address.ts";
import { readBody } from "../core/http/read.ts";
import { refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import type { Account } from "../core/store/account.ts";
import { emailDefaults } from "./emails/defaults.ts";
import { sendBody, sendDocument } from "./emails/send.ts";
import { type SharedKind, shareDocument, stopSharing } from "./links.ts";
import { type DocumentKind, documentPdf, paperOf } from "./papers.ts";

const KINDS: [path: string, kind: DocumentKind][] = [
  ["/invoices", "invoice"],
  ["/quotes", "quote"],
  ["/credit-notes", "credit_note"],
];

export function sharingRoutes(app: App, service: Service): void {
  for (const [path, kind] of KINDS) {
    app.get(`${path}/:id/pdf`, (c) =>
      documentReply(service, c.var.account, kind, c.req.param("id")),
    );

    app.post(`${path}/:id/send`, async (c) => {
      const body = await readBody(c, sendBody);
      const reply = await sendDocument(service, c.var.account, kind, c.req.param("id"), body);
      return c.json(reply satisfies SendReply, 201);
    });

    if (kind !== "credit_note") linkRoutes(app, service, path, kind);
  }
}

function linkRoutes(app: App, service: Service, path: string, kind: SharedKind): void {
  app.get(`${path}/:id/email-defaults`, (c) =>
    c.json(emailDefaults(service, c.var.account, kind, c.req.param("id"))),
  );

  app.post(`${path}/:id/public-link`, (c) => {
    const url = c.var.account.write((tx) => shareDocument(service, tx, kind, c.req.param("id")));
    return c.json({ url, reach: reachOf(service) } satisfies PublicLink);
  });
  app.delete(`${path}/:id/public-link`, (c) => {
    c.var.account.write((tx) => stopSharing(tx, kind, c.req.param("id")));
    return c.json({ ok: true });
  });
}

export async function documentReply(
  service: Service,
  account: Account,
  kind: DocumentKind,
  id: string,
): Promise<Response> {
  const { pdf, problem } = await documentPdf(service, account, kind, id);
  if (!pdf) throw refuse("INTERNAL", problem ?? "The PDF could not be made.");
  return pdfReply(pdf, pdfName(paperOf(account, kind, id)));
}
