/** Draws an invoice or quote as HTML, for its public page. */
import { html } from "hono/html";
import { type Paper, type PaperLine, quantityLabel } from "../../../domain/paper.ts";

export const drawPaper = (
  { kind, number, mark, customer, dates, lines, sums, remarks, footnotes }: Paper,
  pdf: string,
) => html`
  <div class="head">
    <div>
      <h1>${kind} ${number} ${mark && html`<span class="mark">${mark}</span>`}</h1>
      <p>for ${customer[0]}</p>
    </div>
    <dl class="dates">${dates.map(({ label, value }) => html`<dt>${label}</dt><dd>${value}</dd>`)}</dl>
  </div>
  <table class="lines">
    <thead><tr><th>Description</th><th>Qty</th><th>Rate</th><th>Amount</th></tr></thead>
    <tbody>${lines.map(drawLine)}</tbody>
  </table>
  <div class="below">
    <div class="remarks">
      ${remarks.map(({ title, text }) => html`<div>${title && html`<h2>${title}</h2>`}<p>${text}</p></div>`)}
      <p class="notes">${footnotes.map(
        (note) => `${note}
`,
      )}<a href="${pdf}">Download PDF</a></p>
    </div>
    <dl class="sums">${sums.map(
      ({ label, amount, weight }) =>
        html`<dt class="${weight}">${label}</dt><dd class="${weight}">${amount}</dd>`,
    )}</dl>
  </div>`;

function drawLine(line: PaperLine) {
  const { name, about, taxed, discount, quantity, rate, amount } = line;
  if (quantity === undefined) {
    return html`<tr>
      <td class="charge">${name}${taxed && html`<span class="taxed">${taxed}</span>`}</td>
      <td class="more"></td><td class="more"></td><td>${amount}</td>
    </tr>`;
  }
  // On phones, quantity and price are below the name.
  const times = quantityLabel(line);
  const details = [
    times && html`<span class="times">${times}</span>`,
    about && html`<span>${about}</span>`,
    taxed && html`<span class="taxed">${taxed}</span>`,
  ];
  return html`<tr>
    <td><b>${name}</b><small>${details}${discount && html`<span>${discount}</span>`}</small></td>
    <td class="more">${quantity}</td><td class="more">${rate}</td><td>${amount}</td>
  </tr>`;
}
