/** Measures moving a card on the board of deals, with thousands of cards in a column. */
import type { Figure } from "../bench.ts";
import { missedFrames } from "./frames.ts";
import type { Program } from "./program.ts";

const TRIES = 5;
const CARD = `document.querySelector("main [data-card]")`;

/** Moves the card over all columns and down one of them, as fast as a person would. */
const BY_HAND = {
  begin: `
    const card = ${CARD};
    const { left, top } = card.getBoundingClientRect();
    const point = (type, x, y, target = document) => target.dispatchEvent(new PointerEvent(type, {
      clientX: x, clientY: y, isPrimary: true, pointerId: 1, button: 0, buttons: 1, bubbles: true, cancelable: true,
    }));
    point("pointerdown", left + 20, top + 20, card);
    point("pointermove", left + 30, top + 30);`,
  each: `point("pointermove", left + 30 + ((i * 12) % 900), top + 30 + ((i * 5) % 400));`,
  end: `document.dispatchEvent(new KeyboardEvent("keydown", { code: "Escape", bubbles: true }));`,
};

const press = (code: string) =>
  `(document.activeElement ?? document).dispatchEvent(new KeyboardEvent("keydown", { code: "${code}", key: "${code}", bubbles: true, cancelable: true }));`;

const BY_KEYBOARD = {
  begin: `${CARD}.focus(); ${press("Space")} await new Promise((done) => setTimeout(done));`,
  // Ten key presses a second, back and forth.
  each: `if (i % 6 === 0) { if (i % 60 < 30) ${press("ArrowRight")} else ${press("ArrowLeft")} }`,
  end: press("Escape"),
};

export async function boardFigures({ inPage }: Program): Promise<Figure[]> {
  await inPage(`location.hash = "#/deals"`);
  await inPage(`(async () => { while (!${CARD}) await new Promise(requestAnimationFrame); })()`);
  const missed = async (steps: typeof BY_HAND) => {
    const tries: number[] = [];
    for (let i = 0; i < TRIES; i++) tries.push(await inPage<number>(missedFrames(steps)));
    return Math.min(...tries);
  };
  const atRest = await missed({ begin: "", each: "", end: "" });
  return [
    ["by hand", await missed(BY_HAND)] as const,
    ["by keyboard", await missed(BY_KEYBOARD)] as const,
  ].map(([how, share]) => ({
    name: `frames missed while a deal is carried ${how}, besides those missed at rest`,
    value: Math.max(0, share - atRest),
    most: 1,
    unit: "%",
  }));
}
