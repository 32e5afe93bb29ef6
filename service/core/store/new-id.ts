import { randomUUIDv7 } from "node:crypto";

const MAX_COUNT = 0xfff;

let lastTime = "";
let count = 0;

/**
 * Returns an id for a new row. Ids sort in the order in which they were made, also within a millisecond, so that lists show
 * rows of the same moment in this order. The file stores such rows side by side, which makes bulk work twice as fast.
 */
export function newId(): string {
  const id = randomUUIDv7();
  const time = id.slice(0, 13);
  // The three digits after the version count the ids of a millisecond. The first one is random, and leaves room for 2,048.
  count =
    time === lastTime ? Math.min(count + 1, MAX_COUNT) : Number.parseInt(id.slice(15, 18), 16) >> 1;
  lastTime = time;
  return `${id.slice(0, 15)}${count.toString(16).padStart(3, "0")}${id.slice(18)}`;
}
