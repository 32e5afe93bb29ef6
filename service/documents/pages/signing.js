// Lays a signer's fields over the pages, asks for what goes into each, and hands it in. Signers come with phones that are a
// few years old, so it keeps to what these know.

const find = (name) => document.querySelector(`[data-part="${name}"]`);
const pages = document.querySelector("[data-signing]");
const { fields, others, name, today, color, filled } = JSON.parse(pages.dataset.signing);
const figures = Array.from(pages.querySelectorAll("figure"));
const path = location.pathname;
const KEPT = `signing ${path}`;
const NAMES = {
  signature: "Signature",
  initials: "Initials",
  name: "Name",
  date: "Date",
  text: "Text",
  checkbox: "Please tick",
  answer_date: "Date",
  long_text: "Answer",
  choice: "Choice",
};
const isSigned = ({ type }) => type === "signature" || type === "initials";
const labelOf = ({ type, label }) => label || NAMES[type];
const SVG = "http://www.w3.org/2000/svg";
const TICK = [[3, 10.5, 8, 15.5, 17, 4.5]];

/** A phone may load the page anew while its owner looks something up. */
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
const buttons = new Map(fields.map((field) => [field.id, buttonFor(field)]));
const sheet = element("form", { className: "answer", hidden: true, noValidate: true });
let leave = () => {};
let seen = filled;

fields.forEach(draw);
fit();
count();
addEventListener("resize", fit);
for (const figure of figures) watch(figure.querySelector("img"));
find("next").hidden = false;
find("next").onclick = next;
find("decline").onsubmit = (event) => {
  event.preventDefault();
  hand("decline", { reason: event.target.reason.value });
};
document.addEventListener("keydown", (event) => {
  if (event.key === "Escape" && !sheet.hidden) close();
});
fetch(`${path}/seen`, posted({}));

/** On a train, a page may need several tries. */
function watch(picture) {
  let tries = 5;
  function failed() {
    if (tries-- > 0)
      setTimeout(() => picture.setAttribute("src", picture.getAttribute("src")), 2000);
  }
  picture.addEventListener("load", fit);
  picture.addEventListener("error", failed);
  if (picture.complete && picture.naturalWidth === 0) failed();
}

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

function place(part, { x, y, w, h }) {
  Object.assign(part.style, { left: per(x), top: per(y), width: per(w), height: per(h) });
  return part;
}

/** Writing is as large as it will stand on the paper: it shrinks until its box holds it. */
function fit() {
  let open = fields.map((field) => {
    const button = buttons.get(field.id);
    const figure = figures[field.page];
    const point = figure.clientWidth / figure.querySelector("img").getAttribute("width");
    const most = isSigned(field) && answers[field.id] ? 26 : 10.5;
    const share = field.type === "long_text" ? 1 : 0.72;
    return { button, size: Math.min(most * point, button.clientHeight * share) };
  });
  for (let tries = 0; tries < 5; tries++) {
    for (const { button, size } of open) button.style.fontSize = `${size}px`;
    open = open.flatMap(({ button, size }) => {
      const words = button.querySelector("span");
      if (!words || button.dataset.done === undefined) return [];
      const width = words.clientWidth / words.scrollWidth;
      const part = Math.min(width, Math.sqrt(button.clientHeight / words.offsetHeight));
      return part < 1 ? [{ button, size: size * part }] : [];
    });
  }
}

function draw(field) {
  const button = buttons.get(field.id);
  const value = answers[field.id];
  button.textContent = "";
  button.classList.toggle("written", isSigned(field) && typeof value === "string");
  if (value === undefined) delete button.dataset.done;
  else button.dataset.done = "";
  const said = value === undefined ? "" : typeof value === "string" ? `: ${value}` : ": done";
  button.setAttribute("aria-label", labelOf(field) + said);
  if (value === true) button.append(drawing(TICK, 20, 20, 2.4));
  else if (value?.strokes) button.append(cropped(value.strokes));
  else if (field.type !== "checkbox") {
    button.append(element("span", { textContent: value || labelOf(field) }));
  }
}

function answer(field, value) {
  if (value === undefined || value === "") delete answers[field.id];
  else answers[field.id] = value;
  keep();
  draw(field);
  fit();
  count();
}

function left() {
  return fields.filter(({ id, required }) => required && answers[id] === undefined);
}

function count() {
  const open = left().length;
  const button = find("next");
  find("left").textContent = open
    ? `${open} ${open === 1 ? "field" : "fields"} left`
    : `By pressing Sign you sign this as ${name}.`;
  button.textContent = open ? "Next" : "Sign";
}

function next() {
  say("");
  const [field] = left();
  if (!field) return hand("sign", { answers, filled: seen });
  buttons.get(field.id).scrollIntoView({ block: "center" });
  ask(field);
}

/** On a phone it comes from below, elsewhere it stands under the field. */
function ask(field) {
  close();
  const body = isSigned(field) ? signature(field) : question(field);
  const ends = element("div", { className: "ends" });
  ends.append(
    element("button", {
      type: "button",
      className: "plain",
      textContent: "Cancel",
      onclick: close,
    }),
    element("button", { className: "main", textContent: "Done" }),
  );
  sheet.textContent = "";
  sheet.append(...body.parts, ends);
  sheet.onsubmit = (event) => {
    event.preventDefault();
    answer(field, body.read());
    close();
    find("next").focus();
  };
  const button = buttons.get(field.id);
  button.dataset.asked = "";
  leave = () => {
    delete button.dataset.asked;
    button.focus();
  };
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

function close() {
  if (sheet.hidden) return;
  sheet.hidden = true;
  leave();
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
    parts: [label],
    read: () => (isTick ? input.checked || undefined : input.value.trim()),
    begin: () => input.focus(),
  };
}

/** Typed or drawn. What was signed with before is there again. */
function signature(field) {
  const before = answers[field.id] || lastOf(field.type);
  const typed = element("input", { className: "written", maxLength: 100, autocomplete: "off" });
  typed.value = typeof before === "string" ? before : usual(field.type);
  typed.setAttribute("aria-label", labelOf(field));
  const pad = element("signature-pad", { strokes: before?.strokes?.slice() ?? [] });
  const ways = element("div", { className: "ways" });
  const wipe = element("button", {
    type: "button",
    className: "plain",
    textContent: "Clear",
    onclick: () => pad.clear(),
  });
  let isDrawn = Boolean(before?.strokes);
  const tabs = ["Type", "Draw"].map((textContent, at) =>
    element("button", {
      type: "button",
      className: "plain",
      textContent,
      onclick: () => choose(at === 1),
    }),
  );
  ways.append(...tabs, wipe);

  function choose(drawn) {
    isDrawn = drawn;
    typed.hidden = drawn;
    pad.hidden = !drawn;
    wipe.hidden = !drawn;
    for (const [at, tab] of tabs.entries()) tab.setAttribute("aria-pressed", drawn === (at === 1));
    if (drawn) pad.draw();
    else typed.focus();
  }
  return {
    parts: [ways, typed, pad],
    read: () => {
      if (!isDrawn) return typed.value.trim();
      return pad.strokes.length > 0 ? { strokes: pad.strokes } : undefined;
    },
    begin: () => choose(isDrawn),
  };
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

function cropped(strokes) {
  const xs = strokes.flatMap((line) => line.filter((_, at) => at % 2 === 0));
  const ys = strokes.flatMap((line) => line.filter((_, at) => at % 2 === 1));
  const [x, y] = [Math.min(...xs) - 2.5, Math.min(...ys) - 2.5];
  const moved = strokes.map((line) => line.map((one, at) => one - (at % 2 ? y : x)));
  return drawing(moved, Math.max(...xs) - x + 2.5, Math.max(...ys) - y + 2.5, 2.5);
}

function drawing(strokes, width, height, pen) {
  const svg = document.createElementNS(SVG, "svg");
  svg.setAttribute("viewBox", `0 0 ${width} ${height}`);
  for (const points of strokes) {
    const line = document.createElementNS(SVG, "polyline");
    const look = {
      points,
      fill: "none",
      stroke: "#14213d",
      "stroke-width": pen,
      "stroke-linecap": "round",
    };
    for (const [key, value] of Object.entries(look)) line.setAttribute(key, value);
    svg.append(line);
  }
  return svg;
}

async function hand(what, body) {
  const button = find("next");
  button.disabled = true;
  try {
    const reply = await fetch(`${path}/${what}`, posted(body));
    if (reply.ok) {
      forget();
      return location.reload();
    }
    const { message, field, filled } = await reply.json();
    say(message);
    if (filled !== undefined) showFilled(filled);
    if (buttons.has(field)) buttons.get(field).scrollIntoView({ block: "center" });
  } catch {
    say("That didn't get through. Check your connection and press the button again.");
  }
  button.disabled = false;
}

/** What others have filled in since stands on the pages. */
function showFilled(count) {
  seen = count;
  for (const [at, figure] of figures.entries()) {
    figure.querySelector("img").src = `${path}/pages/${at}?${count}`;
  }
}

function say(text) {
  find("problem").textContent = text;
  find("problem").hidden = !text;
}

function posted(body) {
  const headers = { "content-type": "application/json" };
  return { method: "POST", headers, body: JSON.stringify(body) };
}

function kept() {
  try {
    return JSON.parse(sessionStorage.getItem(KEPT)) || {};
  } catch {
    return {};
  }
}

function keep() {
  try {
    sessionStorage.setItem(KEPT, JSON.stringify(answers));
  } catch {}
}

function forget() {
  try {
    sessionStorage.removeItem(KEPT);
  } catch {}
}

function element(tag, properties) {
  return Object.assign(document.createElement(tag), properties);
}

function per(part) {
  return `${part * 100}%`;
}
