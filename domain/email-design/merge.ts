/**
 * Fills in the placeholders of an email for one recipient. Values are escaped. Links that contain values are checked
 * again afterwards, because a value could turn them into a script.
 */
import { escapeHtml, unescapeHtml } from "../email-text.ts";
import {
  fillTemplateVariables,
  newFillLimit,
  type TemplateContact,
  type TemplateOptions,
} from "../placeholders.ts";
import { safeLink, safePictureUrl } from "./look.ts";

const LINK_WITH_PLACEHOLDER = /\s(href|src)="([^"{]*(?:\{(?!\{)[^"{]*)*\{\{[^"]*)"/g;

export function fillEmailHtml(
  html: string,
  contact: TemplateContact,
  given: TemplateOptions = {},
): string {
  const options: TemplateOptions = { ...given, limit: newFillLimit() };
  const links: string[] = [];
  const prepared = html
    .replaceAll(FILLED_LINK, "")
    .replace(LINK_WITH_PLACEHOLDER, (_, name: string, address: string) => {
      const safe = fillLink(address.replaceAll("&amp;", "&"), contact, options, name === "src");
      if (!safe) return "";
      links.push(` ${name}="${escapeHtml(safe)}"`);
      // Don't fill in placeholders inside the values.
      return FILLED_LINK;
    })
    // The text for missing values is escaped together with the values.
    .replace(/\{\{[^{}]*\}\}/g, unescapeHtml);
  const encode = (value: string) =>
    escapeHtml(value.replaceAll(FILLED_LINK, "")).replace(/\r?\n/g, "<br>");
  const filled = fillTemplateVariables(prepared, contact, { ...options, encode });
  let next = 0;
  return filled.replaceAll(FILLED_LINK, () => links[next++] ?? "");
}

/** Marks an address that is already filled in. This character isn't used in any language. */
const FILLED_LINK = "\uFFFF";

/** Returns the filled link, or an empty text if it isn't allowed. */
export function fillLink(
  address: string,
  contact: TemplateContact,
  options: TemplateOptions,
  isPicture = false,
): string {
  const filled = fillPlaceholders(address, contact, options);
  const safe = (isPicture ? safePictureUrl(filled) : safeLink(filled)) ?? "";
  return safe.startsWith("{{") ? "" : safe;
}

/** A value at the beginning may be a whole address. Other values are encoded as a part of it. */
function fillPlaceholders(
  address: string,
  contact: TemplateContact,
  options: TemplateOptions,
): string {
  const encode = /^\s*\{\{/.test(address)
    ? undefined
    : /^\s*(mailto|tel):/i.test(address)
      ? encodeURI
      : encodeURIComponent;
  return fillTemplateVariables(address, contact, { ...options, encode, isData: true });
}
