import { expect, test } from "vitest";
import { boundsOn } from "./window-bounds.ts";

const wanted = { width: 1440, height: 900 };
const MAXIMIZED = { windowState: "maximized" };

test.each([
  ["has room", [0, 0, 1920, 1080], [{ ...wanted, left: 240, top: 66 }]],
  [
    "is as large as the window",
    [0, 0, 1440, 900],
    [{ left: 0, top: 0, width: 1440, height: 852 }, MAXIMIZED],
  ],
  [
    "is smaller, under a bar",
    [0, 28, 1366, 740],
    [{ left: 0, top: 28, width: 1366, height: 692 }, MAXIMIZED],
  ],
])(
  "on a screen that %s",
  (_, [availLeft = 0, availTop = 0, availWidth = 0, availHeight = 0], steps) =>
    expect(boundsOn({ availLeft, availTop, availWidth, availHeight }, wanted)).toEqual(steps),
);
