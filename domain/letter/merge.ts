/**
 * Fills a letter in for one recipient. What people typed as their name stays text, and a link that was put together from
 * their fields is looked at once more: it leads to a page, an address or a number, or nowhere.
 */
import { escapeHtml } from "../email-text.ts";
import {
  fillTemplateVariables,
  newFillLimit,
  type TemplateContact,
  type TemplateOptions,
} from "../placeholders.ts";
import { safeLink, safePicture } from "./look.ts";

const FILLED_ADDRESS = /\s(href|src)="([^"{]*(?:\{(?!\{)[^"{]*)*\{\{[^"]*)"/g;

export function fillLetter(
  html: string,
  contact: TemplateContact,
  given: TemplateOptions = {},
): string {
  const options = { ...given, room: newFillLimit() };
  const addresses: string[] = [];
  const held = html
    .replaceAll(HELD, "")
    .replace(FILLED_ADDRESS, (_, name: string, address: string) => {
      const safe = fillAddress(address.replaceAll("&amp;", "&"), contact, options, name === "src");
      if (!safe) return "";
      addresses.push(` ${name}="${escapeHtml(safe)}"`);
      // Filled no second time.
      return HELD;
    });
  const encode = (value: string) =>
    escapeHtml(value.replaceAll(HELD, "")).replace(/\r?\n/g, "<br>");
  const filled = fillTemplateVariables(held, contact, { ...options, encode });
  let next = 0;
  return filled.replaceAll(HELD, () => addresses[next++] ?? "");
}

/** Stands for an address that is filled in already. It is no letter of any language. */
const HELD = "\uFFFF";

/** An address with what it is about; empty for one that leads nowhere. */
export function fillAddress(
  address: string,
  contact: TemplateContact,
  options: TemplateOptions,
  isPicture = false,
): string {
  const whole = filledAddress(address, contact, options);
  const safe = (isPicture ? safePicture(whole) : safeLink(whole)) ?? "";
  return safe.startsWith("{{") ? "" : safe;
}

/** A value is the whole address, or stands for itself within one. */
function filledAddress(
  address: string,
  contact: TemplateContact,
  options: TemplateOptions,
): string {
  const encode = /^\s*\{\{/.test(address)
    ? undefined
    : /^\s*(mailto|tel):/i.test(address)
      ? encodeURI
      : encodeURIComponent;
  return fillTemplateVariables(address, contact, { ...options, encode });
}
