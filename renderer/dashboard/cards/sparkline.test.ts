import { expect, test } from "vitest";
import { linePoints } from "./sparkline.tsx";

test("the line rises from the baseline to the highest count", () => {
  expect(linePoints([0, 2, 4])).toBe("0.0,22.0 50.0,12.0 100.0,2.0");
});
