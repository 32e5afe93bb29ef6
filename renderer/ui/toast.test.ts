import { toast } from "sonner";
import { expect, test } from "vitest";
import { MAYBE_SAVED } from "../../domain/errors.ts";
import "./toast.tsx";

test("a change that may have been saved isn't reported as failed", () => {
  toast.error("Failed to create deal.", { description: MAYBE_SAVED });
  toast.error("Failed to create deal.", { description: "The disk is full." });
  const shown = toast.getToasts().map((notice) => "title" in notice && notice.title);
  expect(shown.sort()).toEqual(["Failed to create deal.", MAYBE_SAVED]);
});
