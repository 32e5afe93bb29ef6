/** Measures scrolling and searching the list of all contacts, and the memory that searches use. */
import type { Figure } from "../bench.ts";
import { SIZE } from "./data.ts";
import { missedFrames } from "./frames.ts";
import type { Program } from "./program.ts";

/** Each search finds only a few contacts. */
const SEARCHES = [
  ["garcia 12", "larsen 34", "moreau 41", "huang 23"],
  ["brandt 31", "jansen 14", "kowalski 22", "nguyen 30"],
];
/** Other programs can slow down a try, so only the fastest counts. */
const TRIES = 5;
const FROM_TOP = `const list = document.querySelector("main table").parentElement; list.scrollTop = 0;`;
/** How long the page waits for more key presses before it searches. */
const TYPING_PAUSE_MS = 200;

export async function listFigures({ inPage, openHome, pageMemory }: Program): Promise<Figure[]> {
  await openHome();
  await inPage(`location.hash = "#/contacts"`);
  const all = untilPage(`${ROW_COUNT} === "${SIZE.contacts + 1}"`);
  await inPage(all);

  const scrolling: number[] = [];
  const resting: number[] = [];
  for (let i = 0; i < TRIES; i++) {
    scrolling.push(await inPage(missedFrames({ begin: FROM_TOP, each: "list.scrollTop += 120;" })));
    resting.push(await inPage(missedFrames({ begin: FROM_TOP, each: "" })));
  }
  const painted: number[] = [];
  const memory: number[] = [];
  for (const round of SEARCHES) {
    for (const search of round) {
      painted.push((await inPage<number>(typed(search))) - TYPING_PAUSE_MS);
    }
    await inPage(`${type("")}; ${all}`);
    memory.push(await pageMemory());
  }
  return [
    {
      name: "frames missed while all contacts are scrolled, besides those missed at rest",
      value: Math.max(0, Math.min(...scrolling) - Math.min(...resting)),
      most: 1,
      unit: "%",
    },
    {
      name: "a typed search, from the request to the painted rows",
      value: Math.min(...painted),
      most: 100,
      unit: "ms",
    },
    {
      name: "memory of the page after further searches, against the first ones",
      value: (memory.at(-1) ?? 0) / (memory[0] ?? 1),
      most: 1.2,
      unit: "×",
    },
  ];
}

const ROW_COUNT = `document.querySelector("main table")?.getAttribute("aria-rowcount")`;

/** Waits until the condition is true in the page. */
const untilPage = (isShown: string) => `(async () => {
  while (!(${isShown})) await new Promise(requestAnimationFrame);
})()`;

const type = (text: string) => `{
  const box = document.querySelector("[data-search-input]");
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value").set.call(box, "${text}");
  box.dispatchEvent(new Event("input", { bubbles: true }));
}`;

/** Returns the milliseconds until the list shows only people whose name or company matches. */
const typed = (search: string) => `(async () => {
  const name = "${search.split(" ")[0]}";
  const folded = (row) => row.textContent.normalize("NFD").replace(/\\p{M}/gu, "").toLowerCase();
  const start = performance.now();
  ${type(search)}
  for (;;) {
    await new Promise(requestAnimationFrame);
    const rows = [...document.querySelectorAll("main tbody tr:has(a)")];
    if (rows.length > 0 && rows.every((row) => folded(row).includes(name))) break;
  }
  // This task runs after the frame is drawn.
  await new Promise((next) => { const c = new MessageChannel(); c.port1.onmessage = next; c.port2.postMessage(0); });
  return performance.now() - start;
})()`;
