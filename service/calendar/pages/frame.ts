/** What all pages for guests have around them: the shop's name, its card, and a line of ours at the foot. */
import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import type { Hono } from "hono";
import { html } from "hono/html";
import { MARK_NODES } from "../../../domain/brand-mark.ts";
import type { Page } from "../../http/page.ts";
import type { Shop } from "../shop.ts";

interface GuestPage extends Page {
  shop?: Shop;
}

const HEADERS = {
  "content-type": "text/html; charset=utf-8",
  // Shops show these pages inside their own, wherever those are.
  "content-security-policy":
    "default-src 'none'; style-src 'self'; script-src 'self'; font-src 'self'; connect-src 'self'; form-action 'self'; base-uri 'none'",
  "referrer-policy": "no-referrer",
  "cache-control": "no-store",
  "x-robots-tag": "noindex",
};

export async function showGuestPage({
  title,
  body,
  shop,
  status = 200,
}: GuestPage): Promise<Response> {
  const page = await html`<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${title}${shop && ` – ${shop.name}`}</title>
<link rel="stylesheet" href="${addressOf("booking.css")}">
<script type="module" src="${addressOf("booking.js")}"></script>
<div class="page">
  ${shop && html`<header class="shop"><span aria-hidden="true">${initials(shop.name)}</span>${shop.name}</header>`}
  ${body}
  <p class="halvery">${MARK} Booking by Halvery</p>
</div>`;
  return new Response(page.toString(), { status, headers: HEADERS });
}

/** Beside the pages; their names change with their content, so that browsers may keep them. */
export function servePageFiles(app: Hono): void {
  for (const [name, { content, type }] of Object.entries(FILES)) {
    app.get(`/assets/${name}`, (c) =>
      c.body(content, 200, {
        "content-type": `${type}; charset=utf-8`,
        "cache-control": "public, max-age=31536000, immutable",
      }),
    );
  }
}

const file = (name: string, type: string) => {
  const content = readFileSync(new URL(name, import.meta.url), "utf8");
  return {
    content,
    type,
    version: createHash("sha256").update(content).digest("hex").slice(0, 12),
  };
};
const FILES = {
  "booking.css": file("booking.css", "text/css"),
  "booking.js": file("booking.js", "text/javascript"),
};

const addressOf = (name: keyof typeof FILES) => `/assets/${name}?${FILES[name].version}`;

function initials(name: string): string {
  const words = name.match(/[\p{L}\p{N}]+/gu) ?? ["?"];
  return words
    .slice(0, 2)
    .map((word) => [...word][0]?.toUpperCase())
    .join("");
}

const ARMS = MARK_NODES.map(
  ({ x, y }) =>
    html`<path d="M50 50L${x} ${y}" stroke-width="11"/><circle cx="${x}" cy="${y}" r="14" stroke="none"/>`,
);
const MARK = html`<svg viewBox="0 0 100 100" width="14" height="14" aria-hidden="true">
  <g transform="rotate(-15 50 50)" fill="currentColor" stroke="currentColor"><circle cx="50" cy="50" r="19" stroke="none"/>${ARMS}</g>
</svg>`;

/** For pages that only say something. */
export const message = (title: string, text: string) =>
  html`<main class="card small told"><h1>${title}</h1><p>${text}</p></main>`;
