// Draws a signer's fields on the pages.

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

export function isSignature({ type }) {
  return type === "signature" || type === "initials";
}

export function labelOf({ type, label }) {
  return label || NAMES[type];
}

export function element(tag, properties) {
  return Object.assign(document.createElement(tag), properties);
}

export function placeOnPage(part, { x, y, w, h }) {
  Object.assign(part.style, {
    left: percent(x),
    top: percent(y),
    width: percent(w),
    height: percent(h),
  });
  return part;
}

export function drawField(button, field, value) {
  button.textContent = "";
  button.classList.toggle("written", isSignature(field) && typeof value === "string");
  if (value === undefined) delete button.dataset.done;
  else button.dataset.done = "";
  const state = value === undefined ? "" : typeof value === "string" ? `: ${value}` : ": done";
  button.setAttribute("aria-label", labelOf(field) + state);
  if (value === true) button.append(toSvg(TICK, 20, 20, 2.4));
  else if (value?.strokes) button.append(cropped(value.strokes));
  else if (field.type !== "checkbox") {
    button.append(element("span", { textContent: value || labelOf(field) }));
  }
}

/** Shrinks the text until it fits its box, as on the signed copy. */
export function fitText(buttons, answers) {
  let open = Array.from(buttons, ([field, button]) => {
    const figure = button.parentElement;
    const point = figure.clientWidth / figure.querySelector("img").getAttribute("width");
    const maxSize = isSignature(field) && answers[field.id] ? 26 : 10.5;
    const share = field.type === "long_text" ? 1 : 0.72;
    return { button, size: Math.min(maxSize * point, button.clientHeight * share) };
  });
  for (let tries = 0; tries < 5; tries++) {
    for (const { button, size } of open) button.style.fontSize = `${size}px`;
    open = open.flatMap(({ button, size }) => {
      const words = button.querySelector("span");
      if (!words || button.dataset.done === undefined) return [];
      const width = words.clientWidth / words.scrollWidth;
      const scale = Math.min(width, Math.sqrt(button.clientHeight / words.offsetHeight));
      return scale < 1 ? [{ button, size: size * scale }] : [];
    });
  }
}

function cropped(strokes) {
  const xs = strokes.flatMap((line) => line.filter((_, at) => at % 2 === 0));
  const ys = strokes.flatMap((line) => line.filter((_, at) => at % 2 === 1));
  const [x, y] = [Math.min(...xs) - 2.5, Math.min(...ys) - 2.5];
  const moved = strokes.map((line) => line.map((coordinate, at) => coordinate - (at % 2 ? y : x)));
  return toSvg(moved, Math.max(...xs) - x + 2.5, Math.max(...ys) - y + 2.5, 2.5);
}

function toSvg(strokes, width, height, pen) {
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

function percent(part) {
  return `${part * 100}%`;
}
