/**
 * Draws a page with one document. At its foot, the counter, guests do what is asked: pay, accept or sign. The counter
 * stays visible at the bottom of the window while the document is longer.
 *
 *   showPaperPage({ title, shop, contact, made: "Invoice", paper: html`…`, counter: html`<p>…</p><button>…`, files });
 */
import { html } from "hono/html";
import { pageFile, showGuestPage } from "./frame.ts";

const STYLES = pageFile(new URL("paper-page.css", import.meta.url));

interface PaperPage extends Omit<Parameters<typeof showGuestPage>[0], "body" | "mayBeFramed"> {
  paper: unknown;
  counter: unknown;
}

export const showPaperPage = ({
  paper,
  counter,
  files = [],
  ...page
}: PaperPage): Promise<Response> =>
  showGuestPage({
    ...page,
    files: [STYLES, ...files],
    body: html`<main class="card paper">
      <div class="sheet">${paper}</div>
      <div class="foot counter">${counter}</div>
    </main>`,
  });

/** A line in the counter that says that nothing is left to do. */
export const closingLine = (tone: "good" | "late" | "over", text: unknown) =>
  html`<p class="settled ${tone}">${text}</p>`;
