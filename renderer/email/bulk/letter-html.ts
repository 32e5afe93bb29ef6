/** A text typed by the user as HTML, line by line, its placeholders still to be filled in for each recipient. */
import { PLACEHOLDER } from "../../../domain/placeholders.ts";

const ENTITIES: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;" };
/** What is filled in is written as HTML then, the words after its bar too. */
const SIGNS = new RegExp(`${PLACEHOLDER.source}|[&<>]`, "g");

export function plainTextToEmailHtml(text: string): string {
  const lines = text
    .replace(SIGNS, (found) => ENTITIES[found] ?? found)
    .replace(
      /https?:\/\/\S+/g,
      (address) => `<a href="${address.replaceAll('"', "&quot;")}">${address}</a>`,
    )
    .split("\n")
    .map((line) => `<div>${line || "&nbsp;"}</div>`);
  return `<html><body style="font-family:Helvetica,Arial,sans-serif;font-size:14px;line-height:1.5">${lines.join("")}</body></html>`;
}
