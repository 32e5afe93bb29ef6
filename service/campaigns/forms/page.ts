/** How a form looks to visitors: on a page of its own, and within other people's sites. */
import { html } from "hono/html";
import type { LeadFormField } from "../../../domain/api/campaigns/forms.ts";
import { formLook, type LightLine, lightText } from "../../../domain/lead-forms.ts";
import { inOnePiece, pageFile, showGuestPage } from "../../ground/guests/frame.ts";
import type { Shop } from "../../ground/guests/shop.ts";
import { type Answers, isName, isShortChoice, LONGEST_ANSWER } from "./answers.ts";
import type { StoredForm } from "./forms.ts";

const FILES = ["form.css", "form.js"].map((name) => pageFile(new URL(name, import.meta.url)));

interface FormPage {
  form: StoredForm;
  shop: Shop;
  /** Of its address: `/f/<token>`. */
  path: string;
  /** Another site shows it as a part of its own page. */
  isFramed: boolean;
  body: unknown;
  status?: number;
}

export const showForm = ({ form, shop, path, isFramed, body, status }: FormPage) =>
  showGuestPage({
    title: form.title || form.name,
    shop: isFramed ? undefined : shop,
    body: html`<main class="card form ${isFramed && "framed"}">${body}</main>`,
    files: [
      ...FILES,
      { address: `${path}/look.css?${Date.parse(form.updated_at)}`, type: "text/css", content: "" },
    ],
    mayBeFramed: true,
    made: "Form",
    status,
  });

/** For who still designs it. */
export async function previewOf(form: StoredForm, shop: Shop): Promise<string> {
  const body = questions(form, { answers: {}, opened: "" });
  const page = await showForm({ form, shop, path: "", isFramed: false, body });
  return `${inOnePiece(await page.text())}<style>${lookSheet(form)}</style>`;
}

export function lookSheet(form: StoredForm): string {
  const { button, onButton, background, sheet, text, font } = formLook(form.style);
  return `:root { --form-button: ${button}; --form-on-button: ${onButton}; --form-ground: ${background}; --form-sheet: ${sheet}; --form-ink: ${text}; --form-font: ${font} }`;
}

export interface Filled {
  answers: Answers;
  faults?: Record<string, string>;
  /** Says when the page was opened. */
  opened: string;
}

const WIDE = new Set(["textarea", "select", "address", "checkbox", "section"]);

/** These take a line of their own: long ones, and short ones with nothing to stand beside them. */
function inOwnLine(fields: LeadFormField[]): Set<LeadFormField> {
  const shown = fields.filter(({ type }) => type !== "hidden");
  const own = new Set(shown.filter(({ type }) => WIDE.has(type)));
  let isBeside = false;
  for (const [at, field] of shown.entries()) {
    const next = shown[at + 1];
    if (!own.has(field) && !isBeside && (!next || own.has(next))) own.add(field);
    isBeside = !own.has(field) && !isBeside;
  }
  return own;
}

export function questions(form: StoredForm, { answers, faults = {}, opened }: Filled) {
  const own = inOwnLine(form.fields);
  const asked = form.fields.map((field) =>
    question(field, answers[field.key] ?? "", faults[field.key], own.has(field)),
  );
  return html`
<form method="post" novalidate>
  <h1>${form.title || form.name}</h1>
  ${formatted(form.intro)}
  <div class="questions">${asked}</div>
  <div class="trap" aria-hidden="true"><label>Leave this empty<input name="${TRAP}" tabindex="-1" autocomplete="off"></label></div>
  <input type="hidden" name="${OPENED}" value="${opened}">
  <p class="problem" role="alert" data-part="problem" hidden></p>
  <button class="main">${form.submit_label || "Send"}</button>
</form>`;
}

export const TRAP = "your_homepage";
export const OPENED = "page_opened";

export const thanks = ({ success_message }: StoredForm) => html`
<div class="thanks" role="status" tabindex="-1">${formatted(success_message || "Thank you!")}</div>`;

function question(
  field: LeadFormField,
  answer: string,
  fault: string | undefined,
  isWide: boolean,
) {
  const { key, label, type, required } = field;
  if (type === "hidden") return html`<input type="hidden" name="${key}" value="${answer}">`;
  if (type === "section") {
    return html`<div class="wide words">${label && html`<h2>${label}</h2>`}${formatted(field.text ?? "")}</div>`;
  }
  const id = `field-${key}`;
  const asked = html`${label}${required && html` <i aria-hidden="true">*</i>`}`;
  const told = html`<small id="${id}-fault" data-fault="${key}" ${fault ? "" : "hidden"}>${fault}</small>`;
  const state = html`aria-describedby="${id}-fault" ${required ? "required" : ""} ${fault ? html`aria-invalid="true" autofocus` : ""}`;
  if (type === "checkbox") {
    return html`<div class="wide"><label class="tick"><input type="checkbox" name="${key}" value="yes" ${answer && "checked"} ${state}><span>${asked}</span></label>${told}</div>`;
  }
  if (type === "select" && isShortChoice(field)) {
    return html`<fieldset class="wide"><legend class="asked">${asked}</legend><div class="chips">${(field.options ?? []).filter(Boolean).map((option) => html`<label><input type="radio" name="${key}" value="${option}" ${option === answer ? "checked" : ""} ${state}>${option}</label>`)}</div>${told}</fieldset>`;
  }
  return html`<div class="${isWide ? "wide" : ""}"><label class="asked" for="${id}">${asked}</label>${input(field, id, answer, state)}${told}</div>`;
}

function input(field: LeadFormField, id: string, answer: string, state: unknown) {
  const { key, type, options = [] } = field;
  if (type === "textarea") {
    return html`<textarea id="${id}" name="${key}" maxlength="${LONGEST_ANSWER}" ${state}>${answer}</textarea>`;
  }
  if (type === "select") {
    return html`<select id="${id}" name="${key}" ${state}><option value=""></option>${options.filter(Boolean).map((option) => html`<option ${option === answer ? "selected" : ""}>${option}</option>`)}</select>`;
  }
  const [kind, known] = INPUTS[type] ?? ["text", isName(field) ? "name" : "off"];
  return html`<input id="${id}" name="${key}" type="${kind}" autocomplete="${known}" maxlength="${LONGEST_ANSWER}" value="${answer}" ${state}>`;
}

const INPUTS: Partial<Record<LeadFormField["type"], [type: string, autocomplete: string]>> = {
  email: ["email", "email"],
  phone: ["tel", "tel"],
  address: ["text", "street-address"],
  date: ["date", "off"],
};

/** Lines that follow each other as bullets are one list. */
function formatted(text: string) {
  const groups: LightLine[][] = [];
  for (const line of text.trim() ? lightText(text.trim()) : []) {
    const last = groups.at(-1);
    if (line.isBullet && last?.[0]?.isBullet) last.push(line);
    else groups.push([line]);
  }
  return groups.map((lines) =>
    lines[0]?.isBullet
      ? html`<ul>${lines.map((line) => html`<li>${inline(line)}</li>`)}</ul>`
      : html`<p>${lines.map(inline)}</p>`,
  );
}

const inline = ({ parts }: LightLine) =>
  parts.map(({ text, isBold, isLink }) => {
    const shown = isLink
      ? html`<a href="${text}" target="_blank" rel="noopener noreferrer">${text}</a>`
      : text;
    return isBold ? html`<b>${shown}</b>` : shown;
  });
