/** Reads what users type into a mapping. */
import type { InboundMapping, Json, MappingAction } from "../../../../domain/api/connections.ts";

export interface TypedLine {
  target: string;
  /** A path in `fields`, a value in `static`. */
  value: string;
}

type ListName = "fields" | "static";

/** Also has the line that the user is typing below each list. */
export interface EditedAction extends MappingAction {
  typed?: Partial<Record<ListName, TypedLine>>;
}

export interface EditedMapping {
  actions: EditedAction[];
}

export const isComplete = (line: TypedLine): boolean =>
  line.target.trim() !== "" && line.value.trim() !== "";

/** Adds the typed line to its list, if both of its fields are filled in. */
export function addTypedLine(action: EditedAction, list: ListName): EditedAction {
  const { [list]: line, ...others } = action.typed ?? {};
  if (!line || !isComplete(line)) return action;
  const [target, text] = [line.target.trim(), line.value.trim()];
  const value = list === "static" ? readFixedValue(target, text) : text;
  return { ...action, [list]: { ...action[list], [target]: value }, typed: others };
}

/** Returns what is saved: the lists, with the lines for which nobody has pressed "Add". */
export function toMappingAction(action: EditedAction): MappingAction {
  const { typed, ...whole } = addTypedLine(addTypedLine(action, "fields"), "static");
  return whole;
}

export const toMapping = ({ actions }: EditedMapping): InboundMapping => ({
  actions: actions.map(toMappingAction),
});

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
