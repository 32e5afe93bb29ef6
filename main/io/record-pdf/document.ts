/** The HTML page for printed records, with its style, header and footer. */
import { brandMark } from "../../../domain/brand-mark.ts";
import { escapePdfHtml, type Html, html } from "./format.ts";

export const PDF_MARGINS = { top: 0.6, bottom: 0.8, left: 0.7, right: 0.7 };

export function recordPdfDocument(title: string, sections: Html[]): string {
  const body = sections.map((section) => section.html).join("\n");
  return `<!doctype html>
<html lang="en"><head><meta charset="utf-8"><title>${escapePdfHtml(title)}</title>
<style>${STYLE}</style></head><body>${body}</body></html>`;
}

const STYLE = `
  * { margin: 0; padding: 0; box-sizing: border-box; }
  body { font: 11.5px/1.45 system-ui, sans-serif; color: #1c1917; overflow-wrap: anywhere;
    -webkit-print-color-adjust: exact; }
  article:not(:last-of-type) { break-after: page; }
  header { padding-bottom: 12px; border-bottom: 1px solid #d6d3d1; }
  h1 { font-size: 20px; font-weight: 600; line-height: 1.25; }
  .sub { margin-top: 2px; color: #57534e; }
  .chip { display: inline-block; margin: 6px 4px 0 0; padding: 1px 7px; border: 1px solid #d6d3d1;
    border-radius: 9px; font-size: 10px; }
  .mono { font-family: ui-monospace, monospace; font-size: 11px; }
  section { margin-top: 18px; break-inside: avoid; }
  h2 { margin-bottom: 8px; padding-bottom: 4px; border-bottom: 1px solid #eceae8; color: #78716c;
    font-size: 9.5px; font-weight: 600; letter-spacing: .06em; text-transform: uppercase; break-after: avoid; }
  .count { margin-left: 6px; font-family: ui-monospace, monospace; font-weight: 400; }
  dl { display: grid; grid-template-columns: 1fr 1fr; gap: 5px 24px; }
  header + dl { margin-top: 18px; }
  .pair { display: grid; grid-template-columns: 90px 1fr; align-items: baseline; }
  dt { padding-right: 8px; color: #78716c; font-size: 10.5px; }
  .text { white-space: pre-wrap; unicode-bidi: plaintext; }
  .box { margin-bottom: 6px; padding: 7px 10px; border: 1px solid #e7e5e4; border-radius: 6px; break-inside: avoid; }
  .out { background: #f5f5f4; }
  .meta, .due, time { color: #78716c; font-size: 10px; }
  .task { padding: 2px 0; }
  .task .due { margin-left: 6px; }
  .done { color: #a8a29e; }
  .done span:first-of-type { text-decoration: line-through; }
  .priority { margin: 0 0 0 6px; color: #b91c1c; border-color: #b91c1c40; }
  .event { display: grid; grid-template-columns: 132px 1fr; padding: 2px 0; }
  .line { display: flex; gap: 14px; padding: 3px 0; border-bottom: 1px solid #f5f5f4; }
  .line span:first-child { flex: 1; }
  .line .mono { color: #57534e; }
  .missing { margin-bottom: 18px; color: #78716c; }
`;

const PDF_LOGO_SVG = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 460 100">${brandMark("#B91C1C")}
  <text x="118" y="65" font-family="system-ui, sans-serif" font-size="42" font-weight="600"
    letter-spacing="-.5" fill="#1C1917">Halvery</text></svg>`;

const ROW = "width:100%;margin:0 0.7in;display:flex;align-items:center";

/** Cuts off the empty end of the picture. */
const LOGO = "width:43px;height:14px;object-fit:cover;object-position:left";

export function pdfHeaderTemplate(displayName: string): string {
  const logo = `data:image/svg+xml;base64,${Buffer.from(PDF_LOGO_SVG).toString("base64")}`;
  const font = "font:9px system-ui,sans-serif;color:#78716c;-webkit-print-color-adjust:exact";
  return html`<div style="${ROW};gap:10px;${font}">
    <img src="${logo}" alt="Halvery" style="${LOGO}"><span>· ${displayName}</span></div>`.html;
}

export function pdfFooterTemplate(date: Date): string {
  const day = date.toLocaleDateString(undefined, {
    month: "long",
    day: "numeric",
    year: "numeric",
  });
  const font = "font:8.5px ui-monospace,monospace;color:#a8a29e";
  return html`<div style="${ROW};justify-content:space-between;${font}"><span>Generated ${day}</span>
    <span>Page <span class="pageNumber"></span> of <span class="totalPages"></span></span></div>`
    .html;
}
