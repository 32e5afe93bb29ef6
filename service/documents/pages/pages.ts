/** The signer's page (`/s/<token>`): shows the document and the signer's own fields while it is their turn. */
import { readFile } from "node:fs/promises";
import type { Context, Hono } from "hono";
import { html } from "hono/html";
import { z } from "zod";
import type { SigningField } from "../../../domain/api/documents.ts";
import { fileName } from "../../../domain/file-name.ts";
import { SIGNER_COLORS } from "../../../domain/signing.ts";
import { shopOf } from "../../billing/shop.ts";
import { notFoundPage, pageFile } from "../../core/guests/frame.ts";
import { inGuestsTurn } from "../../core/guests/limit-guests.ts";
import { showPaperPage } from "../../core/guests/paper-page.ts";
import { contactLineIfAny } from "../../core/guests/shop-contact.ts";
import { callerOf } from "../../core/http/caller.ts";
import { pdfReply } from "../../core/http/pdf-reply.ts";
import { prose, readBody } from "../../core/http/read.ts";
import { countTry } from "../../core/identity/tries.ts";
import { refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { accountDay } from "../../core/settings/zone.ts";
import type { Tx } from "../../core/store/account.ts";
import { waitUntilFree } from "../../core/store/wait-until-free.ts";
import { answerList } from "../answers.ts";
import { countFilledIn, marksSoFar } from "../filled-in.ts";
import { lastDay } from "../last-day.ts";
import { type OpenedLink, openSigningLink } from "../links.ts";
import { readUnchangedFile, signedName, streamUnchangedFile } from "../pdfs.ts";
import { type SignerRow, signersInTurn } from "../rows.ts";
import { assertNothingNew, decline, markViewed, sign } from "../signing.ts";
import { showClosed, signedCopyFor } from "./closed.ts";

const FILES = [
  "signing.css",
  "signing-fields.js",
  "signing-kept.js",
  "signing-pictures.js",
  "signature-pad.js",
  "signature-input.js",
  "signing.js",
].map((name) => pageFile(new URL(name, import.meta.url)));

/** Typed signatures use this font, here and on the signed copy. */
const HANDWRITING_FONT = new URL(
  import.meta.resolve("@expo-google-fonts/caveat/500Medium/Caveat_500Medium.ttf"),
);

/** Requests from one address in 15 minutes. */
const MAX_REQUESTS = 60;
const MAX_PICTURES = 2_000;
/** Bytes. Drawn signatures are large. */
const ANSWERS_BODY = { limit: 1024 * 1024 };

export function serveSigningPages(app: Hono, service: Service): void {
  /** Returns nothing if it isn't this signer's turn. */
  const openInTurn = (c: Context): OpenedLink | undefined => {
    const opened = openSigningLink(service, c.req.param("token") ?? "");
    return opened && isInTurn(opened) ? opened : undefined;
  };

  app.get("/assets/caveat.ttf", async (c) =>
    c.body(new Uint8Array(await readFile(HANDWRITING_FONT)), 200, {
      "content-type": "font/ttf",
      "cache-control": "public, max-age=31536000, immutable",
    }),
  );

  app.get("/s/:token", (c) => {
    const opened = openSigningLink(service, c.req.param("token"));
    if (!opened) return notFoundPage();
    const page = isInTurn(opened) ? showDocument : showClosed;
    return page(service, opened, c.req.path);
  });

  app.get("/s/:token/signed", async (c) => {
    const opened = openSigningLink(service, c.req.param("token"));
    const copy = opened && signedCopyFor(opened);
    if (!copy) return notFoundPage();
    countTry(service, `pdf:${callerOf(c)}`, MAX_REQUESTS);
    return pdfReply(
      await streamUnchangedFile(opened.account, copy, opened.request.signed_sha256),
      signedName(opened.request),
    );
  });

  app.get("/s/:token/pdf", async (c) => {
    const opened = openInTurn(c);
    if (!opened) return notFoundPage();
    countTry(service, `pdf:${callerOf(c)}`, MAX_REQUESTS);
    const { account, request, signers } = opened;
    const name = fileName(request.title, ".pdf");
    const marks = marksSoFar(request, signers);
    if (marks.length === 0) {
      return pdfReply(
        await streamUnchangedFile(account, request.file, request.original_sha256),
        name,
      );
    }
    const filled = await inGuestsTurn(account, callerOf(c), async () =>
      service.workers.run(account, "pdf.stamp", { pdf: await contentOf(opened), marks }),
    );
    return pdfReply(filled, name);
  });

  app.get("/s/:token/pages/:page", async (c) => {
    const opened = openInTurn(c);
    const page = Number(c.req.param("page"));
    if (!opened?.request.pages[page]) return notFoundPage();
    countTry(service, `page:${callerOf(c)}`, MAX_PICTURES);
    const { signal } = c.req.raw;
    const picture = await inGuestsTurn(opened.account, callerOf(c), async () => {
      const marks = marksSoFar(opened.request, opened.signers).filter((mark) => mark.page === page);
      const order = { pdf: await contentOf(opened), page, marks };
      return service.workers.run(opened.account, "pdf.draw", order, signal);
    });
    return new Response(Buffer.from(picture), {
      headers: { "content-type": "image/jpeg", "cache-control": "no-store" },
    });
  });

  const addAction = <Body extends z.ZodType>(
    what: string,
    schema: Body,
    run: (tx: Tx, signer: SignerRow, body: z.output<Body>, ip: string) => void,
  ) =>
    app.post(`/s/:token/${what}`, async (c) => {
      const openedBefore = openLinkOrFail(service, c);
      countTry(service, `press:${callerOf(c)}`, MAX_REQUESTS);
      const body = await readBody(c, schema, ANSWERS_BODY);
      await waitUntilFree(openedBefore.account);
      // The link may have been replaced while a slow request came in.
      const { account, signer } = openLinkOrFail(service, c);
      account.write((tx) => run(tx, signer, body, networkOf(c)));
      await service.startJobs(account);
      return c.json({ ok: true });
    });
  addAction("seen", z.object({}), (tx, signer, _, ip) => markViewed(tx, signer, ip));
  const signing = z.object({ answers: answerList, filled: z.number().optional() });
  addAction("sign", signing, (tx, signer, { answers, filled }, ip) => {
    if (filled !== undefined) assertNothingNew(tx, signer, filled);
    sign(tx, signer, answers, ip);
  });
  addAction("decline", z.object({ reason: prose(1_000) }), (tx, signer, { reason = null }, ip) =>
    decline(tx, signer, reason, ip),
  );
}

/** Replies with a message, because the page's script would take a 404 without one for a lost connection. */
function openLinkOrFail(service: Service, c: Context): OpenedLink {
  const opened = openSigningLink(service, c.req.param("token") ?? "");
  if (opened) return opened;
  const message = "This link was taken back. Look for a newer one in your mail, or ask for it.";
  throw refuse("NOT_FOUND", message);
}

const isInTurn = ({ account, request, signers, signer }: OpenedLink): boolean =>
  signersInTurn(request, signers, account.now().toISOString()).includes(signer);

const contentOf = ({ account, request }: OpenedLink) =>
  readUnchangedFile(account, request.file, request.original_sha256);

/** With IPv6, everybody has a whole network of addresses. */
function networkOf(c: Context): string {
  const caller = callerOf(c);
  return caller.includes(":") ? `${caller}::/64` : caller;
}

/** Sorts the fields from top to bottom. */
const byPosition = (a: SigningField, b: SigningField): number =>
  a.page - b.page || lineOf(a) - lineOf(b) || a.x - b.x;

/** Fields on the same line may differ a little in height. */
const lineOf = ({ y, h }: SigningField): number => Math.round((y + h / 2) * 50);

function showDocument(
  service: Service,
  { account, request, signer, signers }: OpenedLink,
  path: string,
) {
  const { pages, fields, title } = request;
  const shop = shopOf(service, account);
  const unsignedRoles = signers.flatMap((other) =>
    other === signer || other.status === "signed" ? [] : [other.role],
  );
  const signing = {
    color: SIGNER_COLORS[(signer.position - 1) % SIGNER_COLORS.length],
    name: signer.name,
    today: accountDay(account),
    fields: fields.filter(({ role }) => role === signer.role).sort(byPosition),
    filled: countFilledIn(request, signers),
    // Shows where others still have to fill in something.
    others: fields
      .filter(({ role }) => unsignedRoles.includes(role))
      .map(({ page, x, y, w, h }) => ({ page, x, y, w, h })),
  };
  return showPaperPage({
    title,
    shop,
    made: "Sent to sign",
    files: FILES,
    paper: html`<div class="about">
        <h1>${title}</h1>
        <p>for ${signer.name}, to be signed by ${lastDay(account, request)}</p>
        <a href="${path}/pdf" download>Download PDF</a>
      </div>
      <div data-signing="${JSON.stringify(signing)}">${pages.map(
        ({ width, height }, at) =>
          html`<figure><img src="${path}/pages/${at}" loading="${at < 2 ? "eager" : "lazy"}" width="${Math.round(width)}" height="${Math.round(height)}" alt="Page ${at + 1} of ${pages.length}"></figure>`,
      )}</div>`,
    footer: html`<p class="problem" role="alert" data-part="problem" hidden></p>
      <p data-part="left" aria-live="polite">This page needs JavaScript.</p>
      <button class="main" type="button" data-part="next" hidden>Next</button>
      <details>
        <summary><span>Decline</span><span>Back</span></summary>
        <form data-part="decline">
          <label>Why not? <textarea name="reason" maxlength="1000" placeholder="You can leave this empty"></textarea></label>
          <button class="plain">Decline to sign</button>
        </form>
        <p>${contactLineIfAny(shop, "first, if something is unclear")}</p>
      </details>`,
  });
}
