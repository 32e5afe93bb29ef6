// How a signer's fields stand on the pages.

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
const SVG = "http://www.w3.org/2000/svg";
const TICK = [[3, 10.5, 8, 15.5, 17, 4.5]];

export function isSigned({ type }) {
  return type === "signature" || type === "initials";
}

export function labelOf({ type, label }) {
  return label || NAMES[type];
}

export function element(tag, properties) {
  return Object.assign(document.createElement(tag), properties);
}

export function place(part, { x, y, w, h }) {
  Object.assign(part.style, { left: per(x), top: per(y), width: per(w), height: per(h) });
  return part;
}

export function draw(button, field, value) {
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

/** Writing is as large as it will stand on the paper: it shrinks until its box holds it. */
export function fit(buttons, answers) {
  let open = Array.from(buttons, ([field, button]) => {
    const figure = button.parentElement;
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

function per(part) {
  return `${part * 100}%`;
}
