/** Small pages in the style of Halvery, for example behind links in emails. */
import { readFile } from "node:fs/promises";
import type { Context, Handler, Hono } from "hono";
import { html, raw } from "hono/html";
import { brandMark } from "../../../domain/brand-mark.ts";
import { replyToFailure } from "./failure.ts";

export interface Page {
  title: string;
  /** Plain text or `html` of the page. */
  body: unknown;
  status?: number;
}

const FONT = "/assets/hanken-grotesk.woff2";
const FONT_FILE = new URL(
  import.meta.resolve(
    "@fontsource-variable/hanken-grotesk/files/hanken-grotesk-latin-wght-normal.woff2",
  ),
);

const HEADERS = {
  "content-type": "text/html; charset=utf-8",
  "content-security-policy":
    "default-src 'none'; style-src 'unsafe-inline'; font-src 'self'; img-src data:; form-action 'self'; frame-ancestors 'none'; base-uri 'none'",
  // Addresses of these pages hold secrets.
  "referrer-policy": "no-referrer",
  "cache-control": "no-store",
};

async function showPage({ title, body, status = 200 }: Page): Promise<Response> {
  const page = await html`<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${title} – Halvery</title>
<style>${STYLE}</style>
<main>
  ${MARK}
  <h1>${title}</h1>
  ${typeof body === "string" ? html`<p>${body}</p>` : body}
</main>`;
  return new Response(page.toString(), { status, headers: HEADERS });
}

export function pageRoute(run: (c: Context) => Promise<Page | Response>): Handler {
  return async (c) => {
    try {
      const page = await run(c);
      return page instanceof Response ? page : await showPage(page);
    } catch (error) {
      const reply = replyToFailure(error);
      const { message } = (await reply.json()) as { message: string };
      return showPage({ title: "That didn't work", body: message, status: reply.status });
    }
  };
}

export function servePageFont(app: Hono): void {
  app.get(FONT, async (c) =>
    c.body(new Uint8Array(await readFile(FONT_FILE)), 200, {
      "content-type": "font/woff2",
      "cache-control": "public, max-age=31536000, immutable",
    }),
  );
}

const MARK = html`<svg viewBox="0 0 100 100" width="34" height="34" aria-hidden="true">${raw(brandMark("#b91c1c"))}</svg>`;

const STYLE = html`
@font-face { font-family: "Hanken Grotesk"; src: url("${FONT}") format("woff2"); font-weight: 100 900 }
:root { color-scheme: light dark; --ground: #f1ede8; --sheet: #fff; --edge: #d8d1c8; --text: #231e1a; --second: #544c45; --accent: #b91c1c; --strong: #991b1b; --ring: rgb(35 30 26 / 12%) }
@media (prefers-color-scheme: dark) {
  :root { --ground: #131110; --sheet: #1b1917; --edge: #413b36; --text: #f4f0ec; --second: #c6beb6; --accent: #dc2626; --strong: #b91c1c; --ring: rgb(244 240 236 / 12%) }
}
* { box-sizing: border-box }
body { margin: 0; min-height: 100vh; display: grid; place-items: center; padding: 16px; background: var(--ground); color: var(--text); font: 14px/1.5 "Hanken Grotesk", system-ui, sans-serif }
main { width: 100%; max-width: 400px; padding: 32px; background: var(--sheet); border: 1px solid var(--edge); border-radius: 8px }
h1 { margin: 20px 0 4px; font-size: 24px; line-height: 32px; font-weight: 600; letter-spacing: -.015em }
p { margin: 0 0 16px; color: var(--second); overflow-wrap: anywhere }
a { color: inherit }
label { display: block; margin-bottom: 16px; font-size: 12px; font-weight: 500; color: var(--second) }
input:not([hidden]) { display: block; width: 100%; height: 40px; margin-top: 4px; padding: 0 12px; border: 1px solid var(--edge); border-radius: 6px; background: var(--sheet); color: var(--text); font: 14px system-ui, sans-serif }
input:focus { outline: 3px solid var(--ring); border-color: var(--text) }
button { width: 100%; height: 42px; border: 0; border-radius: 6px; background: var(--accent); color: #fff; font: inherit; font-weight: 600; cursor: pointer }
button:hover { background: var(--strong) }
button.quiet { border: 1px solid var(--edge); background: none; color: var(--text) }
button:focus-visible { outline: 2px solid var(--text); outline-offset: 2px }`;
