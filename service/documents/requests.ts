/** The user's endpoints for documents that were sent. */
import { z } from "zod";
import type { PublicLink } from "../../domain/api/billing/documents.ts";
import type { CheckedPdfReply, SigningSite } from "../../domain/api/documents.ts";
import type { App } from "../core/area.ts";
import { pdfReply } from "../core/http/pdf-reply.ts";
import { reachOf } from "../core/http/public-address.ts";
import { line, readBody, readQuery, text } from "../core/http/read.ts";
import { noMailServerMessage, senderAddress } from "../core/mail/mail.ts";
import { refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import { update } from "../core/store/account.ts";
import { cancelEmails } from "./email-outcomes.ts";
import { recordDocumentEvent } from "./events.ts";
import { signingAddress } from "./links.ts";
import { PDF_BODY, readUnchangedFile, readUploadedPdf, uploadedPdf } from "./pdfs.ts";
import { signerEmail } from "./people.ts";
import { remind, textLink } from "./reminding.ts";
import {
  listRequests,
  requestDetails,
  requestFilter,
  signingRequestById,
} from "./request-replies.ts";
import { addEvent, findRequest, requestById, signerById } from "./rows.ts";
import { requestBody, sendForSigning } from "./sending.ts";
import { assertTurn } from "./signing.ts";

const signer = z.object({ signer_id: text(100) });
const reminded = signer.partial().extend({ email: signerEmail });

export function requestRoutes(app: App, service: Service): void {
  app.get("/documents/site", (c) => {
    const own_sender = noMailServerMessage(service) ? null : senderAddress(service);
    return c.json({ reach: reachOf(service), own_sender } satisfies SigningSite);
  });

  /** Checks a PDF before the user places fields on it. Stores nothing. */
  app.post("/documents/check", async (c) => {
    const { file } = await readBody(c, z.object({ file: uploadedPdf }), PDF_BODY);
    const { pages } = await readUploadedPdf(service, c.var.account, file);
    return c.json({ pages } satisfies CheckedPdfReply);
  });

  app.get("/documents/requests", (c) =>
    c.json(listRequests(c.var.account, readQuery(c, requestFilter))),
  );

  app.post("/documents/requests", async (c) => {
    const { account } = c.var;
    const id = await sendForSigning(service, account, await readBody(c, requestBody, PDF_BODY));
    return c.json({ request: signingRequestById(account, id) }, 201);
  });

  app.get("/documents/requests/:id", (c) =>
    c.json(requestDetails(service, c.var.account, c.req.param("id"))),
  );

  app.delete("/documents/requests/:id", (c) => {
    const id = c.req.param("id");
    c.var.account.write((tx) => {
      if (findRequest(tx, id)?.status === "sent") {
        throw refuse("CONFLICT", "This document still waits for signatures. Cancel it first.");
      }
      update(tx, "signing_requests", id, { is_hidden: 1 });
    });
    return c.json({ ok: true });
  });

  app.post("/documents/requests/:id/show", (c) => {
    c.var.account.write((tx) =>
      update(tx, "signing_requests", c.req.param("id"), { is_hidden: 0 }),
    );
    return c.json({ ok: true });
  });

  app.post("/documents/requests/:id/remind", async (c) => {
    const body = await readBody(c, reminded);
    await remind(service, c.var.account, { ...body, id: c.req.param("id") });
    return c.json({ ok: true }, 201);
  });

  app.post("/documents/requests/:id/void", async (c) => {
    const id = c.req.param("id");
    const { reason } = await readBody(c, z.object({ reason: line(1_000) }));
    c.var.account.write((tx) => {
      const { status } = requestById(tx, id);
      if (status === "voided") return;
      if (status !== "sent") throw refuse("CONFLICT", "This document is closed already.");
      const voided = { status: "voided", voided_at: tx.now, void_reason: reason ?? null };
      update(tx, "signing_requests", id, voided);
      addEvent(tx, id, "voided", { detail: reason ?? null });
      cancelEmails(tx, "request_id", id);
      recordDocumentEvent(tx, "document.voided", id);
    });
    return c.json({ ok: true });
  });

  app.post("/documents/requests/:id/link", async (c) => {
    const { account } = c.var;
    const id = c.req.param("id");
    const { signer_id } = await readBody(c, signer);
    const found = account.write((tx) => {
      const pendingSigner = signerById(tx, id, signer_id);
      assertTurn(tx, pendingSigner);
      return pendingSigner;
    });
    const url = signingAddress(service, account.id, found);
    return c.json({ url, reach: reachOf(service) } satisfies PublicLink);
  });

  app.post("/documents/requests/:id/text", async (c) => {
    const { signer_id, phone } = await readBody(c, signer.extend({ phone: text(50).optional() }));
    await textLink(service, c.var.account, { id: c.req.param("id"), signer_id, phone });
    return c.json({ ok: true }, 201);
  });

  const FILES = {
    file: ["file", "original_sha256"],
    signed: ["signed_file", "signed_sha256"],
    certificate: ["certificate_file", null],
  } as const;
  for (const [what, [file, hash]] of Object.entries(FILES)) {
    app.get(`/documents/requests/:id/${what}`, async (c) => {
      const request = requestById(c.var.account, c.req.param("id"));
      const stored = request[file];
      if (!stored) throw refuse("NOT_FOUND", "Not everybody has signed yet.");
      return pdfReply(await readUnchangedFile(c.var.account, stored, hash && request[hash]));
    });
  }
}
