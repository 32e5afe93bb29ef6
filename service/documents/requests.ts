/** What the user sees and does of documents that were sent. */
import { z } from "zod";
import type { PublicLink } from "../../domain/api/billing/documents.ts";
import type {
  CheckedPdfReply,
  SigningRequestReply,
  SigningRequestsReply,
  SigningSite,
} from "../../domain/api/documents.ts";
import { foldText } from "../../domain/text.ts";
import type { App } from "../area.ts";
import { pdfReply } from "../http/pdf-reply.ts";
import { reachOf } from "../http/public-address.ts";
import { count, line, readBody, readQuery, text } from "../http/read.ts";
import { senderAddress, withoutMailServer } from "../mail/mail.ts";
import { refuse } from "../refusal.ts";
import type { Service } from "../service.ts";
import { type Account, softDelete, update } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";
import { historyOf, inWords } from "./history.ts";
import { signingAddress } from "./links.ts";
import { failingMails, takeBackMails } from "./mailed.ts";
import { PDF_BODY, takeInPdf, unchangedFile, uploadedPdf } from "./pdfs.ts";
import { remind, textLink } from "./reminding.ts";
import {
  findRequest,
  inTurn,
  note,
  requestById,
  type SignerRow,
  signerById,
  signersOf,
} from "./rows.ts";
import { sealingProblem } from "./sealing.ts";
import { requestBody, sendForSigning } from "./sending.ts";
import { assertTurn } from "./signing.ts";
import { listed, tellDocument } from "./told.ts";

const filter = z.object({
  q: text(200).optional(),
  status: z.enum(["sent", "completed", "declined", "voided"]).optional(),
  contact_id: text(100).optional(),
  limit: count(200, 50),
  offset: count(1_000_000, 0),
});
const signer = z.object({ signer_id: text(100) });

export function requestRoutes(app: App, service: Service): void {
  app.get("/documents/site", (c) => {
    const own_sender = withoutMailServer(service) ? null : senderAddress(service);
    return c.json({ reach: reachOf(service), own_sender } satisfies SigningSite);
  });

  /** Tells before anybody places fields on it whether it can be signed. Nothing is stored. */
  app.post("/documents/check", async (c) => {
    const { file } = await readBody(c, z.object({ file: uploadedPdf }), PDF_BODY);
    const { pages } = await takeInPdf(service, c.var.account, file);
    return c.json({ pages } satisfies CheckedPdfReply);
  });

  app.get("/documents/requests", (c) => {
    const { account } = c.var;
    const { limit, offset, ...wanted } = readQuery(c, filter);
    const ids = idsOf(account, wanted);
    const requests = ids.slice(offset, offset + limit).map((id) => row(account, id));
    const has_more = ids.length > offset + limit;
    return c.json({ requests, has_more } satisfies SigningRequestsReply);
  });

  app.post("/documents/requests", async (c) => {
    const { account } = c.var;
    const id = await sendForSigning(service, account, await readBody(c, requestBody, PDF_BODY));
    return c.json({ request: row(account, id) }, 201);
  });

  app.get("/documents/requests/:id", (c) =>
    c.json(detail(service, c.var.account, c.req.param("id"))),
  );

  app.delete("/documents/requests/:id", (c) => {
    const id = c.req.param("id");
    c.var.account.write((tx) => {
      if (findRequest(tx, id)?.status === "sent") {
        throw refuse("CONFLICT", "This document still waits for signatures. Cancel it first.");
      }
      softDelete(tx, "signing_requests", id);
    });
    return c.json({ ok: true });
  });

  app.post("/documents/requests/:id/remind", async (c) => {
    const { signer_id } = await readBody(c, signer.partial());
    await remind(service, c.var.account, c.req.param("id"), signer_id);
    return c.json({ ok: true });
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
      note(tx, id, "voided", { detail: reason ?? null });
      takeBackMails(tx, "request_id", id);
      tellDocument(tx, "document.voided", id);
    });
    return c.json({ ok: true });
  });

  app.post("/documents/requests/:id/link", async (c) => {
    const { account } = c.var;
    const id = c.req.param("id");
    const { signer_id } = await readBody(c, signer);
    const found = account.write((tx) => {
      const one = signerById(tx, id, signer_id);
      assertTurn(tx, one);
      return one;
    });
    const url = signingAddress(service, account.id, found);
    return c.json({ url, reach: reachOf(service) } satisfies PublicLink);
  });

  app.post("/documents/requests/:id/text", async (c) => {
    const { signer_id, phone } = await readBody(c, signer.extend({ phone: text(50).optional() }));
    await textLink(service, c.var.account, { id: c.req.param("id"), signer_id, phone });
    return c.json({ ok: true });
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
      return pdfReply(await unchangedFile(c.var.account, stored, hash && request[hash]));
    });
  }
}

type Filter = Omit<z.output<typeof filter>, "limit" | "offset">;

/** The newest first. */
function idsOf(db: Db, { q, status, contact_id }: Filter): string[] {
  const typed = foldText(q).split(/\s+/).filter(Boolean);
  const found = db.all<{ id: string; words: string | null }>(
    `SELECT id, iif(?3, title || ' ' || (SELECT group_concat(name || ' ' || email, ' ')
         FROM signing_signers s WHERE s.request_id = r.id), NULL) AS words
     FROM signing_requests r WHERE deleted_at IS NULL AND (?1 IS NULL OR status = ?1)
       AND (?2 IS NULL OR EXISTS (SELECT 1 FROM signing_signers s
         WHERE s.request_id = r.id AND s.contact_id = ?2 AND s.deleted_at IS NULL))
     ORDER BY created_at DESC, rowid DESC`,
    status ?? null,
    contact_id ?? null,
    typed.length,
  );
  const holds = (words: string) => typed.every((word) => words.includes(word));
  return found.filter(({ words }) => holds(foldText(words))).map(({ id }) => id);
}

const row = (account: Account, id: string) =>
  listed(requestById(account, id), signersOf(account, id));

function detail(service: Service, account: Account, id: string): SigningRequestReply {
  const request = requestById(account, id);
  const signers = signersOf(account, id);
  const reach = reachOf(service);
  const turns = inTurn(request, signers, account.now().toISOString()).map((one) => one.id);
  const isHere = ({ is_sender }: SignerRow) => Boolean(is_sender) || reach !== "everybody";
  const { message, expires_at, voided_at, void_reason, original_sha256, signed_sha256 } = request;
  return {
    request: {
      ...listed(request, signers),
      message,
      ordered: request.ordered === 1,
      expires_at,
      has_signed_file: request.signed_file !== null,
      sealing_problem: request.signed_file ? null : sealingProblem(account, id),
      voided_at,
      void_reason,
      original_sha256,
      signed_sha256,
    },
    signers: signers.map((one) => ({
      id: one.id,
      name: one.name,
      email: one.email,
      role: one.role,
      role_label: one.role_label,
      is_sender: one.is_sender === 1,
      contact_id: one.contact_id,
      status: one.status,
      notified_at: one.notified_at,
      viewed_at: one.viewed_at,
      signed_at: one.signed_at,
      declined_at: one.declined_at,
      decline_reason: one.decline_reason,
      sign_url:
        turns.includes(one.id) && isHere(one) ? signingAddress(service, account.id, one) : null,
    })),
    events: [...historyOf(account, id), ...failingMails(account, id).map(inWords)],
    reach,
  };
}
