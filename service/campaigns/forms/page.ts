/** How a form looks to visitors: on a page of its own, and within other people's sites. */
import { html } from "hono/html";
import type { LeadFormField } from "../../../domain/api/campaigns/forms.ts";
import { formLook, type LightLine, lightText } from "../../../domain/lead-forms.ts";
import { inOnePiece, pageFile, showGuestPage } from "../../ground/guests/frame.ts";
import type { Shop } from "../../ground/guests/shop.ts";
import { type Answers, choicesOf, LONGEST_ANSWER } from "./answers.ts";
import type { StoredForm } from "./forms.ts";
import { type NamePart, nameParts } from "./names.ts";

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

/** For who still designs it. */
export async function previewOf(form: StoredForm, shop: Shop): Promise<string> {
  const body = questions(form, { answers: {}, opened: "" });
  const page = await showForm({ form, shop, path: "", isFramed: false, body });
  return `${inOnePiece(await page.text())}<style>${lookSheet(form)}</style>`;
}

export function lookSheet(form: StoredForm): string {
  const { button, onButton, background, sheet, text, font } = formLook(form.style);
  const colors = {
    ...{ button, "on-button": onButton, "button-soft": faded(button, 7) },
    ...{ ground: background, sheet, ink: text, second: faded(text, 80), muted: faded(text, 65) },
    ...{ edge: faded(text, 22), "edge-strong": faded(text, 45), ring: faded(text, 12), font },
  };
  const lines = Object.entries(colors).map(([name, value]) => `--form-${name}: ${value};`);
  return `:root { ${lines.join(" ")} }`;
}

/** Mixed here, since older phones can't. */
const faded = (color: string, percent: number): string =>
  color +
  Math.round(percent * 2.55)
    .toString(16)
    .padStart(2, "0");

export interface Filled {
  answers: Answers;
  faults?: Record<string, string>;
  /** Why it came back. */
  problem?: string;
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

export function questions(form: StoredForm, { answers, faults = {}, problem, opened }: Filled) {
  const own = inOwnLine(form.fields);
  const called = nameParts(form.fields);
  const asked = form.fields.map((field) => {
    const { key } = field;
    return question(field, {
      answer: answers[key] ?? "",
      fault: faults[key],
      isWide: own.has(field),
      part: called.get(key),
    });
  });
  return html`
<form method="post" novalidate>
  <h1>${form.title || form.name}</h1>
  ${formatted(form.intro)}
  <div class="questions">${asked}</div>
  <div class="trap" aria-hidden="true"><label>Leave this empty<input name="${TRAP}" tabindex="-1" autocomplete="off"></label></div>
  <input type="hidden" name="${OPENED}" value="${opened}">
  <p class="problem" role="alert" data-part="problem" ${problem ? "" : "hidden"}>${problem}</p>
  <button class="main">${form.submit_label || "Send"}</button>
</form>`;
}

export const TRAP = "your_homepage";
export const OPENED = "page_opened";

export const thanks = ({ success_message }: StoredForm) => html`
<div class="thanks" role="status" tabindex="-1">${formatted(success_message || "Thank you!")}</div>`;

interface Asked {
  answer: string;
  fault: string | undefined;
  isWide: boolean;
  /** What it asks for of the visitor's name. */
  part: NamePart | undefined;
}

function question(field: LeadFormField, asking: Asked) {
  const { answer, fault, isWide } = asking;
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
  const choices = choicesOf(field);
  if (type === "select" && isSeenAtOnce(choices)) {
    return html`<fieldset class="wide"><legend class="asked">${asked}</legend><div class="chips">${choices.map((option) => html`<label><input type="radio" name="${key}" value="${option}" ${option === answer ? "checked" : ""} ${state}><span>${option}</span></label>`)}</div>${told}</fieldset>`;
  }
  return html`<div class="${isWide ? "wide" : ""}"><label class="asked" for="${id}">${asked}</label>${input(field, id, asking, state)}${told}</div>`;
}

const isSeenAtOnce = (choices: string[]): boolean =>
  choices.length <= 6 && choices.every((choice) => choice.length <= 24);

function input(field: LeadFormField, id: string, { answer, part }: Asked, state: unknown) {
  const { key, type } = field;
  if (type === "textarea") {
    return html`<textarea id="${id}" name="${key}" maxlength="${LONGEST_ANSWER}" ${state}>${answer}</textarea>`;
  }
  if (type === "select") {
    return html`<select id="${id}" name="${key}" ${state}><option value=""></option>${choicesOf(field).map((option) => html`<option ${option === answer ? "selected" : ""}>${option}</option>`)}</select>`;
  }
  const [kind, known] = INPUTS[type] ?? ["text", part ? KNOWN[part] : "off"];
  return html`<input id="${id}" name="${key}" type="${kind}" autocomplete="${known}" maxlength="${LONGEST_ANSWER}" value="${answer}" ${state}>`;
}

const KNOWN: Record<NamePart, string> = {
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
