/** Keeps the placeholders, because the service fills them in for each recipient. */
import { linkAddresses } from "../../../domain/email-text.ts";
import { PLACEHOLDER } from "../../../domain/placeholders.ts";

const ENTITIES: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;" };
/** Also matches whole placeholders, which stay unchanged. The service escapes them when it fills them in. */
const PLACEHOLDERS_AND_SIGNS = new RegExp(`${PLACEHOLDER.source}|[&<>]`, "g");
const escapeHtml = (text: string) =>
  text.replace(PLACEHOLDERS_AND_SIGNS, (found) => ENTITIES[found] ?? found);

export function plainTextToEmailHtml(text: string): string {
  const lines = linkAddresses(escapeHtml(text))
    .split("\n")
    .map((line) => `<div>${line || "&nbsp;"}</div>`);
  return `<html><body style="font-family:Helvetica,Arial,sans-serif;font-size:14px;line-height:1.5">${lines.join("")}</body></html>`;
}
