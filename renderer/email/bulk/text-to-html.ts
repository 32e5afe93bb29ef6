/** Keeps the placeholders, because the service fills them in for each recipient. */
import { WEB_ADDRESS } from "../../../domain/email-text.ts";
import { PLACEHOLDER } from "../../../domain/placeholders.ts";

const ENTITIES: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;" };
/** Also matches whole placeholders, which stay unchanged. The service escapes them when it fills them in. */
const PLACEHOLDERS_AND_SIGNS = new RegExp(`${PLACEHOLDER.source}|[&<>]`, "g");
const escapeHtml = (text: string) =>
  text.replace(PLACEHOLDERS_AND_SIGNS, (found) => ENTITIES[found] ?? found);

export function plainTextToEmailHtml(text: string): string {
  const lines = text
    .split(WEB_ADDRESS)
    .map((part, i) =>
      i % 2 === 0 ? escapeHtml(part) : `<a href="${escapeHtml(part)}">${escapeHtml(part)}</a>`,
    )
    .join("")
    .split("\n")
    .map((line) => `<div>${line || "&nbsp;"}</div>`);
  return `<html><body style="font-family:Helvetica,Arial,sans-serif;font-size:14px;line-height:1.5">${lines.join("")}</body></html>`;
}
