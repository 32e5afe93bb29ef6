// Puts a signer's fields on the pages, asks for the answers, and sends them. Uses only what phones of a few years ago
// support.

import {
  drawField,
  element,
  fitText,
  isSignature,
  labelOf,
  placeOnPage,
} from "./signing-fields.js";
import { deleteAnswers, readAnswers, storeAnswers } from "./signing-kept.js";
import { failedPages, isLoadingInView, loadFailedPages, retryOnError } from "./signing-pictures.js";

const find = (name) => document.querySelector(`[data-part="${name}"]`);
const pages = document.querySelector("[data-signing]");
const { fields, others, name, today, color, filled } = JSON.parse(pages.dataset.signing);
const figures = Array.from(pages.querySelectorAll("figure"));
const pictures = figures.map((figure) => figure.querySelector("img"));
const path = location.pathname;

const answers = readAnswers();
for (const field of fields) {
  if (field.type === "name" && !answers[field.id]) answers[field.id] = name;
  if (field.type === "date") answers[field.id] = today;
}

pages.style.setProperty("--signer", color);
pages.style.setProperty("--signer-soft", `${color}22`);
for (const box of others) {
  figures[box.page].append(placeOnPage(element("span", { className: "other" }), box));
}
const buttons = new Map(fields.map((field) => [field, buttonFor(field)]));
const sheet = element("form", { className: "answer", hidden: true, noValidate: true });
/** The open field. `finish` stores its answer and closes it, `leave` only closes it. */
let openField;
let isReady = false;
let isSending = false;
let filledCount = filled;
const STILL_LOADING = "This page is still on its way. Sign once you see it.";

for (const [field, button] of buttons) drawField(button, field, answers[field.id]);
update();
addEventListener("resize", update);
for (const [page, picture] of pictures.entries()) retryOnError(picture, page, update);
find("next").hidden = false;
find("next").onclick = goOn;
find("decline").onsubmit = (event) => {
  event.preventDefault();
  const { reason } = event.target;
  send("decline", { reason: reason.value }, event.target.querySelector("button"), "Declining…");
};
document.addEventListener("keydown", (event) => {
  if (event.key === "Escape" && openField) openField.leave();
});
fetch(`${path}/seen`, jsonRequest({}));

function buttonFor(field) {
  const button = element("button", { type: "button", className: "field" });
  button.dataset.type = field.type;
  button.disabled = field.type === "date";
  button.onclick = () => {
    if (field.type !== "checkbox") return openSheet(field);
    setAnswer(field, answers[field.id] ? undefined : true);
  };
  figures[field.page].append(placeOnPage(button, field));
  return button;
}

function setAnswer(field, value) {
  storeAnswer(field, value);
  drawField(buttons.get(field), field, answers[field.id]);
  update();
}

function storeAnswer({ id }, value) {
  if (value === undefined || value === "") delete answers[id];
  else answers[id] = value;
  storeAnswers(answers);
}

function missingFields() {
  return fields.filter(({ id, required }) => required && answers[id] === undefined);
}

function update() {
  fitText(buttons, answers);
  if (find("problem").textContent === STILL_LOADING && !pictures.some(isLoadingInView))
    showProblem("");
  if (isSending) return;
  const open = missingFields().length;
  const [page] = failedPages.keys();
  isReady = open === 0 && page === undefined;
  const [status, label] =
    page !== undefined
      ? [`Page ${page + 1} didn't come. It is asked for again until it does.`, "Load it now"]
      : open > 0
        ? [`${open} ${open === 1 ? "field" : "fields"} left`, "Next"]
        : [`By pressing Sign you sign this as ${name}.`, "Sign"];
  find("left").textContent = status;
  find("next").textContent = label;
}

/** Stores the open field's answer first. Signs only if the button said "Sign" before. */
function goOn() {
  const isSigning = isReady;
  showProblem("");
  if (openField) openField.finish();
  if (failedPages.size > 0) return loadFailedPages();
  const [field] = missingFields();
  if (field) {
    buttons.get(field).scrollIntoView({ block: "center" });
    return openSheet(field);
  }
  if (!isSigning) return;
  if (pictures.some(isLoadingInView)) return showProblem(STILL_LOADING);
  send("sign", { answers, filled: filledCount }, find("next"), "Signing…");
}

/** On phones, the sheet opens at the bottom of the screen, otherwise below the field. */
function openSheet(field) {
  if (openField) openField.leave();
  const before = answers[field.id];
  const body = isSignature(field) ? signatureInput(field) : answerInput(field);
  const button = buttons.get(field);
  const leave = () => {
    openField = undefined;
    sheet.hidden = true;
    delete button.dataset.asked;
    setAnswer(field, answers[field.id]);
    button.focus();
  };
  const finish = () => {
    storeAnswer(field, body.read());
    leave();
  };
  const cancel = () => {
    storeAnswer(field, before);
    leave();
  };
  openField = { leave, finish };
  const ends = element("div", { className: "ends" });
  ends.append(
    element("button", {
      type: "button",
      className: "plain",
      textContent: "Cancel",
      onclick: cancel,
    }),
    element("button", { className: "main", textContent: "Done" }),
  );
  sheet.textContent = "";
  sheet.append(body.part, ends);
  // A suggested signature counts only after the signer has typed or pressed Done.
  sheet.oninput = () => storeAnswer(field, body.read());
  sheet.onsubmit = (event) => {
    event.preventDefault();
    finish();
    find("next").focus();
  };
  button.dataset.asked = "";
  const figure = figures[field.page];
  figure.append(sheet);
  sheet.hidden = false;
  const room = figure.clientWidth - sheet.offsetWidth - 8;
  sheet.style.setProperty(
    "--left",
    `${Math.max(8, Math.min(field.x * figure.clientWidth, room))}px`,
  );
  sheet.style.setProperty("--top", `${(field.y + field.h) * figure.clientHeight + 8}px`);
  body.begin();
}

function answerInput(field) {
  const { type, options = [] } = field;
  const isTick = type === "checkbox";
  const tag = { long_text: "textarea", choice: "select" }[type] || "input";
  const input = element(tag, {});
  if (type === "choice") {
    input.append(element("option", { value: "", textContent: "Choose…" }));
    for (const option of options)
      input.append(element("option", { value: option, textContent: option }));
  } else if (tag === "input")
    input.type = isTick ? "checkbox" : type === "answer_date" ? "date" : "text";
  if (tag !== "select") input.maxLength = type === "long_text" ? 4000 : 300;
  if (isTick) input.checked = answers[field.id] === true;
  else input.value = answers[field.id] || "";
  const label = element("label", { className: isTick ? "tick" : "" });
  label.append(...(isTick ? [input, labelOf(field)] : [labelOf(field), input]));
  return {
    part: label,
    read: () => (isTick ? input.checked || undefined : input.value.trim()),
    begin: () => input.focus(),
  };
}

/** Suggests the signature that was used in another field. */
function signatureInput(field) {
  const value = answers[field.id] || lastAnswer(field.type) || suggestedText(field.type);
  const input = element("signature-input", {
    value,
    label: labelOf(field),
    usual: suggestedText(field.type),
  });
  return { part: input, read: () => input.value, begin: () => input.begin() };
}

function lastAnswer(type) {
  const alike = fields.filter((field) => field.type === type);
  return alike.map(({ id }) => answers[id]).find(Boolean);
}

function suggestedText(type) {
  if (type === "signature") return name;
  return name
    .split(/\s+/)
    .map((word) => Array.from(word)[0] || "")
    .join("");
}

async function send(what, body, button, doing) {
  const label = button.textContent;
  setSending(true);
  button.textContent = doing;
  button.classList.add("busy");
  try {
    const reply = await fetch(`${path}/${what}`, jsonRequest(body));
    if (reply.ok) {
      deleteAnswers();
      return location.reload();
    }
    const refusal = await reply.json();
    showProblem(refusal.message);
    if (refusal.filled !== undefined) reloadPictures(refusal.filled);
    const wrong = fields.find(({ id }) => id === refusal.field);
    if (wrong) buttons.get(wrong).scrollIntoView({ block: "center" });
  } catch {
    showProblem("That didn't get through. Check your connection and press the button again.");
  }
  button.classList.remove("busy");
  button.textContent = label;
  setSending(false);
}

function setSending(isHeld) {
  isSending = isHeld;
  for (const [{ type }, button] of buttons) button.disabled = isHeld || type === "date";
  for (const button of document.querySelectorAll(".document-footer button"))
    button.disabled = isHeld;
  update();
}

/** Loads the pictures again, which now show the answers of others. */
function reloadPictures(count) {
  filledCount = count;
  for (const [page, picture] of pictures.entries()) picture.src = `${path}/pages/${page}?${count}`;
}

function showProblem(text) {
  find("problem").textContent = text;
  find("problem").hidden = !text;
}

function jsonRequest(body) {
  const headers = { "content-type": "application/json" };
  return { method: "POST", headers, body: JSON.stringify(body) };
}
