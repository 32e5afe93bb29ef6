/** Reads what users type into a mapping. */
import type { Json } from "../../../../domain/api/connections.ts";

/** `42` is a number, `"42"` a text. Several tags are separated by commas. */
export function readFixedValue(target: string, typed: string): Json {
  const text = typed.trim();
  if (target === "tags" && text.includes(",")) {
    return text
      .split(",")
      .map((tag) => tag.trim())
      .filter(Boolean);
  }
  try {
    return JSON.parse(text) as Json;
  } catch {
    return text;
  }
}

/** Returns undefined if the text isn't valid JSON. */
export function readSample(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

export function without<Value>(fields: Record<string, Value>, target: string) {
  return Object.fromEntries(Object.entries(fields).filter(([name]) => name !== target));
}
