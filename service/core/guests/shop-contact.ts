/**
 * Builds the line "Ask Ott Joinery for a new one: (289) 555-0100 · hello@ott.example" from the business details. Use
 * it whenever guests should turn to the shop, because small screens don't show these details elsewhere.
 */
import { html } from "hono/html";
import type { Shop } from "./shop.ts";

export type ShopContact = Pick<Shop, "name" | "phone" | "email">;

export function contactLine({ name, phone, email }: ShopContact, what: string) {
  const ways = [
    phone && html`<a href="tel:${phone.replace(/[^\d+]/g, "")}">${phone}</a>`,
    email && html`<a href="mailto:${email}">${email}</a>`,
  ].filter(Boolean);
  return html`Ask ${name} ${what}${ways.length > 0 ? ": " : "."}${ways[0]}${ways[1] && html` · ${ways[1]}`}`;
}

/** Returns nothing if the shop has neither phone nor email. */
export const contactLineIfAny = (shop: ShopContact, what: string) =>
  (shop.phone || shop.email) && contactLine(shop, what);

/** The same line as plain text. */
export function contactLineText({ name, phone, email }: ShopContact, what: string): string {
  const ways = [phone, email].filter(Boolean).join(" · ");
  return `Ask ${name} ${what}${ways ? `: ${ways}` : "."}`;
}
