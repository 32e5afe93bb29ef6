/** A text typed by the user as HTML, line by line, its placeholders still to be filled in for each recipient. */
import { WEB_ADDRESS } from "../../../domain/email-text.ts";
import { PLACEHOLDER } from "../../../domain/placeholders.ts";

const ENTITIES: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;" };
/** What is filled in is written as HTML then, the words after its bar too. */
const SIGNS = new RegExp(`${PLACEHOLDER.source}|[&<>]`, "g");
const escaped = (text: string) => text.replace(SIGNS, (found) => ENTITIES[found] ?? found);

export function plainTextToEmailHtml(text: string): string {
  const lines = text
    .split(WEB_ADDRESS)
    .map((part, place) =>
      place % 2 === 0 ? escaped(part) : `<a href="${escaped(part)}">${escaped(part)}</a>`,
    )
    .join("")
    .split("\n")
    .map((line) => `<div>${line || "&nbsp;"}</div>`);
  return `<html><body style="font-family:Helvetica,Arial,sans-serif;font-size:14px;line-height:1.5">${lines.join("")}</body></html>`;
}
