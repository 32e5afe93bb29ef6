/** Renders a form, on its own page or within another site. */
import { html } from "hono/html";
import type { LeadFormField } from "../../../domain/api/campaigns/forms.ts";
import { addScheme } from "../../../domain/email-text.ts";
import { type FormTextLine, formLook, parseFormText } from "../../../domain/lead-forms.ts";
import { inlineStyles, pageFile, showGuestPage } from "../../core/guests/frame.ts";
import type { Shop } from "../../core/guests/shop.ts";
import { type Answers, choicesOf, MAX_ANSWER_LENGTH } from "./answers.ts";
import type { StoredForm } from "./forms.ts";
import { type NamePart, nameParts } from "./name-fields.ts";

const FILES = ["form.css", "form.js"].map((name) => pageFile(new URL(name, import.meta.url)));

interface FormPage {
  form: StoredForm;
  shop: Shop;
  /** The path of its address: `/f/<token>`. */
  path: string;
  /** True if the form is shown within another site's page. */
  isFramed: boolean;
  body: unknown;
  status?: number;
}

export const showForm = ({ form, shop, path, isFramed, body, status }: FormPage) =>
  showGuestPage({
    title: form.title || form.name,
    shop: isFramed ? undefined : shop,
    body: html`<main class="card form">${body}</main>`,
    files: [
      ...FILES,
      { address: `${path}/look.css?${Date.parse(form.updated_at)}`, type: "text/css", content: "" },
    ],
    mayBeFramed: true,
    isFramed,
    made: "Form",
    status,
  });

export async function previewOf(form: StoredForm, shop: Shop): Promise<string> {
  const body = questions(form, { answers: {}, opened: "" });
  const page = await showForm({ form, shop, path: "", isFramed: false, body });
  return `${inlineStyles(await page.text())}<style>${lookSheet(form)}</style>`;
}

export function lookSheet(form: StoredForm): string {
  const { button, onButton, background, sheet, text, font } = formLook(form.style);
  const colors = {
    ...{ button, "on-button": onButton, "button-soft": withOpacity(button, 7) },
    ...{
      ground: background,
      sheet,
      ink: text,
      second: withOpacity(text, 80),
      muted: withOpacity(text, 65),
    },
    ...{
      edge: withOpacity(text, 22),
      "edge-strong": withOpacity(text, 45),
      ring: withOpacity(text, 12),
      font,
    },
  };
  const lines = Object.entries(colors).map(([name, value]) => `--form-${name}: ${value};`);
  return `:root { ${lines.join(" ")} }`;
}

/** Computed here, because browsers of older phones can't mix colors. */
const withOpacity = (color: string, percent: number): string =>
  color +
  Math.round(percent * 2.55)
    .toString(16)
    .padStart(2, "0");

export interface FormState {
  answers: Answers;
  faults?: Record<string, string>;
  problem?: string;
  opened: string;
}

const WIDE_TYPES = new Set(["textarea", "select", "address", "checkbox", "section"]);

/** Short fields without a neighbour take the full width, too. */
function fullWidthFields(fields: LeadFormField[]): Set<LeadFormField> {
  const shown = fields.filter(({ type }) => type !== "hidden");
  const fullWidth = new Set(shown.filter(({ type }) => WIDE_TYPES.has(type)));
  let isBeside = false;
  for (const [index, field] of shown.entries()) {
    const next = shown[index + 1];
    if (!fullWidth.has(field) && !isBeside && (!next || fullWidth.has(next))) fullWidth.add(field);
    isBeside = !fullWidth.has(field) && !isBeside;
  }
  return fullWidth;
}

export function questions(form: StoredForm, { answers, faults = {}, problem, opened }: FormState) {
  const fullWidth = fullWidthFields(form.fields);
  const parts = nameParts(form.fields);
  const asked = form.fields.map((field) => {
    const { key } = field;
    return question(field, {
      answer: answers[key] ?? "",
      fault: faults[key],
      isWide: fullWidth.has(field),
      part: parts.get(key),
    });
  });
  return html`
<form method="post" novalidate>
  <h1>${form.title || form.name}</h1>
  ${formatted(form.intro)}
  <div class="questions">${asked}</div>
  <div class="trap" aria-hidden="true"><label>Leave this empty<input name="${TRAP_FIELD}" tabindex="-1" autocomplete="off"></label></div>
  <input type="hidden" name="${OPENED_FIELD}" value="${opened}">
  <p class="problem" role="alert" data-part="problem" ${problem ? "" : "hidden"}>${problem}</p>
  <button class="main">${form.submit_label || "Send"}</button>
</form>`;
}

export const TRAP_FIELD = "your_homepage";
export const OPENED_FIELD = "page_opened";

export const thanks = ({ success_message }: StoredForm) => html`
<div class="thanks" role="status" tabindex="-1">${formatted(success_message || "Thank you!")}</div>`;

interface QuestionState {
  answer: string;
  fault: string | undefined;
  isWide: boolean;
  part: NamePart | undefined;
}

function question(field: LeadFormField, asking: QuestionState) {
  const { answer, fault, isWide } = asking;
  const { key, label, type, required } = field;
  if (type === "hidden") return html`<input type="hidden" name="${key}" value="${answer}">`;
  if (type === "section") {
    return html`<div class="wide words">${label && html`<h2>${label}</h2>`}${formatted(field.text ?? "")}</div>`;
  }
  const id = `field-${key}`;
  const asked = html`${label}${required && html` <i aria-hidden="true">*</i>`}`;
  const faultLine = html`<small id="${id}-fault" data-fault="${key}" ${fault ? "" : "hidden"}>${fault}</small>`;
  const state = html`aria-describedby="${id}-fault" ${required ? "required" : ""} ${fault ? html`aria-invalid="true" autofocus` : ""}`;
  if (type === "checkbox") {
    return html`<div class="wide"><label class="tick"><input type="checkbox" name="${key}" value="yes" ${answer && "checked"} ${state}><span>${asked}</span></label>${faultLine}</div>`;
  }
  const choices = choicesOf(field);
  if (type === "select" && areFewChoices(choices)) {
    return html`<fieldset class="wide"><legend class="asked">${asked}</legend><div class="chips">${choices.map((option) => html`<label><input type="radio" name="${key}" value="${option}" ${option === answer ? "checked" : ""} ${state}><span>${option}</span></label>`)}</div>${faultLine}</fieldset>`;
  }
  return html`<div class="${isWide ? "wide" : ""}"><label class="asked" for="${id}">${asked}</label>${input(field, id, asking, state)}${faultLine}</div>`;
}

const areFewChoices = (choices: string[]): boolean =>
  choices.length <= 6 && choices.every((choice) => choice.length <= 24);

function input(field: LeadFormField, id: string, { answer, part }: QuestionState, state: unknown) {
  const { key, type } = field;
  if (type === "textarea") {
    return html`<textarea id="${id}" name="${key}" maxlength="${MAX_ANSWER_LENGTH}" ${state}>${answer}</textarea>`;
  }
  if (type === "select") {
    return html`<select id="${id}" name="${key}" ${state}><option value=""></option>${choicesOf(field).map((option) => html`<option ${option === answer ? "selected" : ""}>${option}</option>`)}</select>`;
  }
  const [kind, autocomplete] = INPUTS[type] ?? ["text", part ? NAME_AUTOCOMPLETE[part] : "off"];
  return html`<input id="${id}" name="${key}" type="${kind}" autocomplete="${autocomplete}" maxlength="${MAX_ANSWER_LENGTH}" value="${answer}" ${state}>`;
}

const NAME_AUTOCOMPLETE: Record<NamePart, string> = {
  name: "name",
  first: "given-name",
  last: "family-name",
};
const INPUTS: Partial<Record<LeadFormField["type"], [type: string, autocomplete: string]>> = {
  email: ["email", "email"],
  phone: ["tel", "tel"],
  address: ["text", "street-address"],
  date: ["date", "off"],
};

/** Puts bullet lines that follow each other into one list. */
function formatted(text: string) {
  const groups: FormTextLine[][] = [];
  for (const line of text.trim() ? parseFormText(text.trim()) : []) {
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

const inline = ({ parts }: FormTextLine) =>
  parts.map(({ text, isBold, isLink }) => {
    const shown = isLink
      ? html`<a href="${addScheme(text)}" target="_blank" rel="noopener noreferrer">${text}</a>`
      : text;
    return isBold ? html`<b>${shown}</b>` : shown;
  });
