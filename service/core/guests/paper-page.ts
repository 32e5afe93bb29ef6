/**
 * Draws a page with one document. In its footer, guests do what is asked: pay, accept or sign. The footer stays visible
 * at the bottom of the window, even if the document is longer.
 *
 *   showPaperPage({ title, shop, contact, made: "Invoice", paper: html`…`, footer: html`<p>…</p><button>…`, files });
 */
import { html } from "hono/html";
import { pageFile, showGuestPage } from "./frame.ts";

const STYLES = pageFile(new URL("paper-page.css", import.meta.url));

interface PaperPage extends Omit<Parameters<typeof showGuestPage>[0], "body" | "mayBeFramed"> {
  paper: unknown;
  footer: unknown;
}

export const showPaperPage = ({
  paper,
  footer,
  files = [],
  ...page
}: PaperPage): Promise<Response> =>
  showGuestPage({
    ...page,
    files: [STYLES, ...files],
    body: html`<main class="card paper">
      <div class="sheet">${paper}</div>
      <div class="foot document-footer">${footer}</div>
    </main>`,
  });

/** A line in the footer that says that nothing is left to do. */
export const closingLine = (tone: "good" | "late" | "over", text: unknown) =>
  html`<p class="settled ${tone}">${text}</p>`;
