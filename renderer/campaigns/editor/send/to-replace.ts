/** What templates leave to the user: "[Price]". */
import { ADDRESS_TO_COME } from "../../../../domain/letter/defaults.ts";
import type { Draft } from "../draft.ts";

export function partsToReplace({ send_mode, content, steps, test }: Draft): string[] {
  const base = send_mode === "drip" ? steps.map((step) => step.content_json) : [content];
  const versions = test.enabled ? test.variants.map(({ message }) => message) : [];
  const found = JSON.stringify([base, versions]).match(/\[\p{Lu}[^[\]{}"]*\]/gu) ?? [];
  // The address of the business takes its place.
  return [...new Set(found)].filter((part) => part !== ADDRESS_TO_COME);
}
