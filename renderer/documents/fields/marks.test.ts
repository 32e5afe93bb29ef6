import { expect, test } from "vitest";
import {
  movedBy,
  NO_MARKS,
  newField,
  placedAt,
  sizedBy,
  withoutRole,
  withSender,
  withSigner,
} from "./marks.ts";

test("a box never leaves its page, nor gets too small to be grasped", () => {
  expect(placedAt({ x: 0, y: 0 }, "signature")).toMatchObject({ x: 0, y: 0 });
  expect(placedAt({ x: 1, y: 1 }, "signature")).toMatchObject({ x: 0.72, y: 0.95 });
  const box = { x: 0.5, y: 0.5, w: 0.25, h: 0.25 };
  expect(movedBy(box, 1, -1)).toEqual({ ...box, x: 0.75, y: 0 });
  expect(sizedBy(box, -1, -1)).toEqual({ ...box, w: 0.015, h: 0.012 });
  expect(sizedBy(box, 1, 1)).toEqual({ ...box, w: 0.5, h: 0.5 });
});

test("the sender signs last, and whoever goes takes their fields along", () => {
  const { added, ...three } = withSigner(withSender(NO_MARKS));
  expect(three.roles.map(({ label, order }) => [label, order])).toEqual([
    ["Client", 1],
    ["Signer 2", 2],
    ["Me", 3],
  ]);
  const fields = ["client", added].map((role) => newField("name", role, { page: 0, x: 0, y: 0 }));
  const left = withoutRole({ ...three, fields }, "client");
  expect(left.fields).toEqual([fields[1]]);
  expect(left.roles.map(({ order }) => order)).toEqual([1, 2]);
});
