// Lays a signer's fields over the pages, asks for what goes into each, and hands it in. Signers come with phones that are a
// few years old, so it keeps to what these know.

import { draw, element, fit, isSigned, labelOf, place } from "./signing-fields.js";
import { forget, keep, kept } from "./signing-kept.js";
import { broken, isOnItsWay, loadBroken, watch } from "./signing-pictures.js";

const find = (name) => document.querySelector(`[data-part="${name}"]`);
const pages = document.querySelector("[data-signing]");
const { fields, others, name, today, color, filled } = JSON.parse(pages.dataset.signing);
const figures = Array.from(pages.querySelectorAll("figure"));
const pictures = figures.map((figure) => figure.querySelector("img"));
const path = location.pathname;

const answers = kept();
for (const field of fields) {
  if (field.type === "name" && !answers[field.id]) answers[field.id] = name;
  if (field.type === "date") answers[field.id] = today;
}

pages.style.setProperty("--signer", color);
pages.style.setProperty("--signer-soft", `${color}22`);
for (const box of others) {
  figures[box.page].append(place(element("span", { className: "other" }), box));
}
const buttons = new Map(fields.map((field) => [field, buttonFor(field)]));
const sheet = element("form", { className: "answer", hidden: true, noValidate: true });
/** What the sheet is open for: `finish` takes over what it shows, `leave` what was written. */
let asked;
let isReady = false;
let isSending = false;
let seen = filled;
const ON_ITS_WAY = "This page is still on its way. Sign once you see it.";

for (const [field, button] of buttons) draw(button, field, answers[field.id]);
show();
addEventListener("resize", show);
for (const [page, picture] of pictures.entries()) watch(picture, page, show);
find("next").hidden = false;
find("next").onclick = press;
find("decline").onsubmit = (event) => {
  event.preventDefault();
  const { reason } = event.target;
  hand("decline", { reason: reason.value }, event.target.querySelector("button"), "Declining…");
};
document.addEventListener("keydown", (event) => {
  if (event.key === "Escape" && asked) asked.leave();
});
fetch(`${path}/seen`, posted({}));

function buttonFor(field) {
  const button = element("button", { type: "button", className: "field" });
  button.dataset.type = field.type;
  button.disabled = field.type === "date";
  button.onclick = () => {
    if (field.type !== "checkbox") return ask(field);
    answer(field, answers[field.id] ? undefined : true);
  };
  figures[field.page].append(place(button, field));
  return button;
}

function answer(field, value) {
  write(field, value);
  draw(buttons.get(field), field, answers[field.id]);
  show();
}

function write({ id }, value) {
  if (value === undefined || value === "") delete answers[id];
  else answers[id] = value;
  keep(answers);
}

function left() {
  return fields.filter(({ id, required }) => required && answers[id] === undefined);
}

function show() {
  fit(buttons, answers);
  if (find("problem").textContent === ON_ITS_WAY && !pictures.some(isOnItsWay)) say("");
  if (isSending) return;
  const open = left().length;
  const [page] = broken.keys();
  isReady = open === 0 && page === undefined;
  const [told, label] =
    page !== undefined
      ? [`Page ${page + 1} didn't come. It is asked for again until it does.`, "Load it now"]
      : open > 0
        ? [`${open} ${open === 1 ? "field" : "fields"} left`, "Next"]
        : [`By pressing Sign you sign this as ${name}.`, "Sign"];
  find("left").textContent = told;
  find("next").textContent = label;
}

/** It does what it says, and first takes over what stands in the open field. */
function press() {
  const isSigning = isReady;
  say("");
  if (asked) asked.finish();
  if (broken.size > 0) return loadBroken();
  const [field] = left();
  if (field) {
    buttons.get(field).scrollIntoView({ block: "center" });
    return ask(field);
  }
  if (!isSigning) return;
  if (pictures.some(isOnItsWay)) return say(ON_ITS_WAY);
  hand("sign", { answers, filled: seen }, find("next"), "Signing…");
}

/** On a phone it comes from below, elsewhere it stands under the field. */
function ask(field) {
  if (asked) asked.leave();
  const before = answers[field.id];
  const body = isSigned(field) ? signature(field) : question(field);
  const button = buttons.get(field);
  const leave = () => {
    asked = undefined;
    sheet.hidden = true;
    delete button.dataset.asked;
    answer(field, answers[field.id]);
    button.focus();
  };
  const finish = () => {
    write(field, body.read());
    leave();
  };
  const cancel = () => {
    write(field, before);
    leave();
  };
  asked = { leave, finish };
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
  // What the page merely proposes is nobody's signature yet.
  sheet.oninput = () => write(field, body.read());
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

function question(field) {
  const { type, options = [] } = field;
  const isTick = type === "checkbox";
  const tag = { long_text: "textarea", choice: "select" }[type] || "input";
  const input = element(tag, {});
  if (type === "choice") {
    input.append(element("option", { value: "", textContent: "Choose…" }));
    for (const one of options) input.append(element("option", { value: one, textContent: one }));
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

/** What was signed with before is there again. */
function signature(field) {
  const value = answers[field.id] || lastOf(field.type) || usual(field.type);
  const input = element("signature-input", {
    value,
    label: labelOf(field),
    usual: usual(field.type),
  });
  return { part: input, read: () => input.value, begin: () => input.begin() };
}

function lastOf(type) {
  const alike = fields.filter((one) => one.type === type);
  return alike.map(({ id }) => answers[id]).find(Boolean);
}

function usual(type) {
  if (type === "signature") return name;
  return name
    .split(/\s+/)
    .map((word) => Array.from(word)[0] || "")
    .join("");
}

async function hand(what, body, button, doing) {
  const label = button.textContent;
  hold(true);
  button.textContent = doing;
  button.classList.add("busy");
  try {
    const reply = await fetch(`${path}/${what}`, posted(body));
    if (reply.ok) {
      forget();
      return location.reload();
    }
    const told = await reply.json();
    say(told.message);
    if (told.filled !== undefined) showFilled(told.filled);
    const wrong = fields.find(({ id }) => id === told.field);
    if (wrong) buttons.get(wrong).scrollIntoView({ block: "center" });
  } catch {
    say("That didn't get through. Check your connection and press the button again.");
  }
  button.classList.remove("busy");
  button.textContent = label;
  hold(false);
}

/** Nothing is changed while it is being sent. */
function hold(isHeld) {
  isSending = isHeld;
  for (const [{ type }, button] of buttons) button.disabled = isHeld || type === "date";
  for (const button of document.querySelectorAll(".counter button")) button.disabled = isHeld;
  show();
}

/** What others have filled in since stands on the pages. */
function showFilled(count) {
  seen = count;
  for (const [page, picture] of pictures.entries()) picture.src = `${path}/pages/${page}?${count}`;
}

function say(text) {
  find("problem").textContent = text;
  find("problem").hidden = !text;
}

function posted(body) {
  const headers = { "content-type": "application/json" };
  return { method: "POST", headers, body: JSON.stringify(body) };
}
