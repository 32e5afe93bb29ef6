import { expect, test, vi } from "vitest";
import { readDraft, writeDraft } from "./drafts.ts";

test("text that is too long to be stored can still be typed", () => {
  const kept = new Map<string, string>();
  vi.stubGlobal("localStorage", {
    getItem: (name: string) => kept.get(name) ?? null,
    removeItem: (name: string) => kept.delete(name),
    setItem(name: string, text: string) {
      if (text.length > 100) throw new Error("The quota has been exceeded.");
      kept.set(name, text);
    },
  });
  writeDraft("note", "short");
  expect(readDraft("note")).toBe("short");
  writeDraft("note", "long".repeat(100));
  expect(readDraft("note")).toBeNull();
});
