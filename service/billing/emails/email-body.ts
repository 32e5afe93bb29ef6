/** Builds the email that brings a document: the user's message, and below it the document's content. */
import { html } from "hono/html";
import { type Paper, quantityLabel } from "../../../domain/paper.ts";
import { asSentence } from "../../../domain/text.ts";
import { textWithLinks } from "../../core/mail/mail.ts";

interface EmailContent {
  message: string;
  paper: Paper;
  link: { label: string; url: string } | null;
}

const INK = "#231e1a";
const SECOND_COLOR = "#544c45";
const LINE = "border-bottom:1px solid #eae5df";
const BUTTON =
  "display:inline-block;padding:10px 18px;border-radius:6px;background:#b91c1c;color:#fff;font-weight:600;text-decoration:none";

/** An email shows only the first lines. The PDF and the public page show all. */
const MAX_LINES = 100;

export async function emailBody({ message, paper, link }: EmailContent) {
  const { kind, number, lines, sums, remarks, footnotes, shop } = paper;
  const title = [kind, number].filter(Boolean).join(" ");
  const shownLines = lines.slice(0, MAX_LINES);
  const hiddenCount = lines.length - shownLines.length;
  const more = hiddenCount > 0 ? `and ${hiddenCount} more` : "";
  const notes = remarks.map(({ title, text }) => (title ? `${title}\n${text}` : text));
  // Without a PDF, the email is the customer's only proof of the tax.
  if (footnotes.length > 0) notes.push(footnotes.join("\n"));
  const footer = asSentence(`A reply to this email reaches ${shop.name}`);

  const text = [
    message,
    ...(link ? [`${link.label}:\n${link.url}`] : []),
    title,
    [...shownLines.map(({ name, amount }) => `${name}: ${amount}`), more]
      .filter(Boolean)
      .join("\n"),
    sums.map(({ label, amount }) => `${label}: ${amount}`).join("\n"),
    ...notes,
    footer,
  ].join("\n\n");

  const cell = (style: string) => `padding:8px 0;vertical-align:top;${style}`;
  const right = "text-align:right;white-space:nowrap;padding-left:24px;";
  const page =
    await html`<div style="max-width:560px;font:15px/1.5 system-ui,sans-serif;color:${INK}">
    ${message.split(/\n{2,}/).map((part) => html`<p style="white-space:pre-line">${textWithLinks(part)}</p>`)}
    ${link && html`<p style="margin:24px 0"><a href="${link.url}" style="${BUTTON}">${link.label}</a></p>`}
    <table role="presentation" cellspacing="0" cellpadding="0" style="width:100%;border-collapse:collapse;font-size:14px;color:${INK}">
      <tr><td colspan="2" style="${cell(`${LINE};font-weight:600;font-size:16px`)}">${title}</td></tr>
      ${shownLines.map((line) => {
        const { name, about, discount, amount } = line;
        const small = [quantityLabel(line), about, discount].filter(Boolean);
        return html`<tr>
        <td style="${cell(LINE)}">${name}${
          small.length > 0 &&
          html`<br><span style="color:${SECOND_COLOR};font-size:13px">${small.join(" · ")}</span>`
        }</td><td style="${cell(right + LINE)}">${amount}</td></tr>`;
      })}
      ${more && html`<tr><td colspan="2" style="${cell(LINE)};color:${SECOND_COLOR}">${more}</td></tr>`}
      ${sums.map(
        ({ label, amount, weight }) => html`<tr style="font-weight:${weight ? 600 : 400}">
        <td style="padding:4px 0">${label}</td><td style="padding:4px 0;${right}">${amount}</td></tr>`,
      )}
    </table>
    ${notes.map((note) => html`<p style="white-space:pre-line;font-size:14px">${textWithLinks(note)}</p>`)}
    <p style="margin-top:24px;color:${SECOND_COLOR};font-size:13px">${footer}</p>
  </div>`;
  return { text, html: page.toString() };
}
