/** What a signer sees behind their link (`/s/<token>`): the document with their own fields, as long as it is their turn. */
import { readFile } from "node:fs/promises";
import type { Context, Hono } from "hono";
import { html } from "hono/html";
import { z } from "zod";
import type { SigningField } from "../../../domain/api/documents.ts";
import { fileName } from "../../../domain/file-name.ts";
import { SIGNER_COLORS } from "../../../domain/signing.ts";
import { shopOf } from "../../billing/shop.ts";
import { askFreely } from "../../ground/guests/ask.ts";
import { notHere, pageFile } from "../../ground/guests/frame.ts";
import { showPaperPage } from "../../ground/guests/paper-page.ts";
import { inGuestsTurn } from "../../ground/guests/turns.ts";
import { callerOf } from "../../ground/http/caller.ts";
import { pdfReply } from "../../ground/http/pdf-reply.ts";
import { prose, readBody } from "../../ground/http/read.ts";
import { countTry } from "../../ground/identity/tries.ts";
import { refuse } from "../../ground/refusal.ts";
import type { Service } from "../../ground/service.ts";
import { accountDay } from "../../ground/settings/zone.ts";
import type { Tx } from "../../ground/store/account.ts";
import { unlocked } from "../../ground/store/unlocked.ts";
import { answerList } from "../answers.ts";
import { countFilledIn, marksSoFar } from "../filled.ts";
import { lastDay } from "../last-day.ts";
import { type Opened, openedBy } from "../links.ts";
import { signedName, unchangedFile, unchangedStream } from "../pdfs.ts";
import { inTurn, type SignerRow } from "../rows.ts";
import { assertSeen, decline, noteSeen, sign } from "../signing.ts";
import { copyFor, showClosed } from "./closed.ts";

const FILES = [
  "signing.css",
  "signing-fields.js",
  "signing-kept.js",
  "signing-pictures.js",
  "signature-pad.js",
  "signature-input.js",
  "signing.js",
].map((name) => pageFile(new URL(name, import.meta.url)));

/** Typed signatures look the same here and on the signed copy. */
const HANDWRITING = new URL(
  import.meta.resolve("@expo-google-fonts/caveat/500Medium/Caveat_500Medium.ttf"),
);

/** In a quarter of an hour, from one address. */
const MOST_PRESSES = 60;
const MOST_PICTURES = 2_000;
/** With drawn signatures. */
const ANSWERS = { limit: 1024 * 1024 };

export function serveSigningPages(app: Hono, service: Service): void {
  /** Nothing is shown to whom it isn't the turn of. */
  const open = (c: Context): Opened | undefined => {
    const opened = openedBy(service, c.req.param("token") ?? "");
    return opened && isInTurn(opened) ? opened : undefined;
  };

  app.get("/assets/caveat.ttf", async (c) =>
    c.body(new Uint8Array(await readFile(HANDWRITING)), 200, {
      "content-type": "font/ttf",
      "cache-control": "public, max-age=31536000, immutable",
    }),
  );

  app.get("/s/:token", (c) => {
    const opened = openedBy(service, c.req.param("token"));
    if (!opened) return notHere();
    const page = isInTurn(opened) ? show : showClosed;
    return page(service, opened, c.req.path);
  });

  app.get("/s/:token/signed", async (c) => {
    const opened = openedBy(service, c.req.param("token"));
    const copy = opened && copyFor(opened);
    if (!copy) return notHere();
    countTry(service, `pdf:${callerOf(c)}`, MOST_PRESSES);
    return pdfReply(
      await unchangedStream(opened.account, copy, opened.request.signed_sha256),
      signedName(opened.request),
    );
  });

  app.get("/s/:token/pdf", async (c) => {
    const opened = open(c);
    if (!opened) return notHere();
    countTry(service, `pdf:${callerOf(c)}`, MOST_PRESSES);
    const { account, request, signers } = opened;
    const name = fileName(request.title, ".pdf");
    const marks = marksSoFar(request, signers);
    if (marks.length === 0) {
      return pdfReply(await unchangedStream(account, request.file, request.original_sha256), name);
    }
    const filled = await inGuestsTurn(account, callerOf(c), async () =>
      service.workshop.run(account, "pdf.stamp", { pdf: await contentOf(opened), marks }),
    );
    return pdfReply(filled, name);
  });

  app.get("/s/:token/pages/:page", async (c) => {
    const opened = open(c);
    const page = Number(c.req.param("page"));
    if (!opened?.request.pages[page]) return notHere();
    countTry(service, `page:${callerOf(c)}`, MOST_PICTURES);
    const { signal } = c.req.raw;
    const picture = await inGuestsTurn(opened.account, callerOf(c), async () => {
      const marks = marksSoFar(opened.request, opened.signers).filter((one) => one.page === page);
      const order = { pdf: await contentOf(opened), page, marks };
      return service.workshop.run(opened.account, "pdf.draw", order, signal);
    });
    return new Response(Buffer.from(picture), {
      headers: { "content-type": "image/jpeg", "cache-control": "no-store" },
    });
  });

  const press = <Body extends z.ZodType>(
    what: string,
    schema: Body,
    run: (tx: Tx, signer: SignerRow, body: z.output<Body>, ip: string) => void,
  ) =>
    app.post(`/s/:token/${what}`, async (c) => {
      const begun = stillOpen(service, c);
      countTry(service, `press:${callerOf(c)}`, MOST_PRESSES);
      const body = await readBody(c, schema, ANSWERS);
      await unlocked(begun.account);
      // Whoever sends slowly may have lost their link meanwhile.
      const { account, signer } = stillOpen(service, c);
      account.write((tx) => run(tx, signer, body, addressOf(c)));
      await service.startJobs(account);
      return c.json({ ok: true });
    });
  press("seen", z.object({}), (tx, signer, _, ip) => noteSeen(tx, signer, ip));
  const signing = z.object({ answers: answerList, filled: z.number().optional() });
  press("sign", signing, (tx, signer, { answers, filled }, ip) => {
    if (filled !== undefined) assertSeen(tx, signer, filled);
    sign(tx, signer, answers, ip);
  });
  press("decline", z.object({ reason: prose(1_000) }), (tx, signer, { reason = null }, ip) =>
    decline(tx, signer, reason, ip),
  );
}

/** In words for the page's script, which would else take a lost link for a lost connection. */
function stillOpen(service: Service, c: Context): Opened {
  const opened = openedBy(service, c.req.param("token") ?? "");
  if (opened) return opened;
  const message = "This link was taken back. Look for a newer one in your mail, or ask for it.";
  throw refuse("NOT_FOUND", message);
}

const isInTurn = ({ account, request, signers, signer }: Opened): boolean =>
  inTurn(request, signers, account.now().toISOString()).includes(signer);

const contentOf = ({ account, request }: Opened) =>
  unchangedFile(account, request.file, request.original_sha256);

/** Of the newer addresses everybody has a whole network. */
function addressOf(c: Context): string {
  const caller = callerOf(c);
  return caller.includes(":") ? `${caller}::/64` : caller;
}

/** They are asked in the order in which they stand, whenever each was placed. */
const asRead = (a: SigningField, b: SigningField): number =>
  a.page - b.page || lineOf(a) - lineOf(b) || a.x - b.x;

/** What stands beside each other differs by a little. */
const lineOf = ({ y, h }: SigningField): number => Math.round((y + h / 2) * 50);

function show(service: Service, { account, request, signer, signers }: Opened, path: string) {
  const { pages, fields, title } = request;
  const shop = shopOf(service, account);
  const open = signers.flatMap((one) =>
    one === signer || one.status === "signed" ? [] : [one.role],
  );
  const signing = {
    color: SIGNER_COLORS[(signer.position - 1) % SIGNER_COLORS.length],
    name: signer.name,
    today: accountDay(account),
    fields: fields.filter(({ role }) => role === signer.role).sort(asRead),
    filled: countFilledIn(request, signers),
    // Only where they are. What they hold stands on the pages once it is signed.
    others: fields
      .filter(({ role }) => open.includes(role))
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
    counter: html`<p class="problem" role="alert" data-part="problem" hidden></p>
      <p data-part="left" aria-live="polite">This page needs JavaScript.</p>
      <button class="main" type="button" data-part="next" hidden>Next</button>
      <details>
        <summary><span>Decline</span><span>Back</span></summary>
        <form data-part="decline">
          <label>What speaks against it? <textarea name="reason" maxlength="1000" placeholder="You can leave this empty"></textarea></label>
          <button class="plain">Decline to sign</button>
        </form>
        <p>${askFreely(shop, "first, if something is unclear")}</p>
      </details>`,
  });
}
