/** Finds what a request holds and its schema doesn't know. */
import type { z } from "zod";

/** What zod's schemas say of the values within theirs, by their type. */
interface Definition {
  type: string;
  shape: Record<string, z.ZodType>;
  catchall?: z.ZodType;
  element: z.ZodType;
  valueType: z.ZodType;
  options: z.ZodType[];
  in: z.ZodType;
  out: z.ZodType;
  innerType?: z.ZodType;
}

/** Who sends a record back as it was read changes nothing by these. */
const OF_EVERY_RECORD = ["id", "user_id", "created_at", "updated_at", "deleted_at"];

/** The path of the first such field, or null. The value has passed the schema. */
export function unknownField(schema: z.ZodType, value: unknown): string | null {
  if (typeof value !== "object" || value === null) return null;
  const definition = definitionOf(schema);
  const { type, options, innerType } = definition;
  if (type === "object" || type === "record" || type === "array") {
    for (const [name, inner] of Object.entries(value)) {
      const part = partOf(definition, name);
      if (!part && OF_EVERY_RECORD.includes(name)) continue;
      if (!part) return name;
      const found = unknownField(part, inner);
      if (found) return `${name}.${found}`;
    }
    return null;
  }
  if (type === "union") {
    const fitting = options.filter((option) => option.safeParse(value).success);
    const found = fitting.map((option) => unknownField(option, value));
    return found.includes(null) ? null : (found[0] ?? null);
  }
  if (type === "pipe") {
    // What is changed before it is checked is known by the second part only.
    const changesFirst = definitionOf(definition.in).type === "transform";
    return unknownField(changesFirst ? definition.out : definition.in, value);
  }
  return innerType ? unknownField(innerType, value) : null;
}

const definitionOf = (schema: z.ZodType) => schema.def as unknown as Definition;

function partOf(of: Definition, name: string): z.ZodType | undefined {
  if (of.type === "array") return of.element;
  if (of.type === "record") return of.valueType;
  return Object.hasOwn(of.shape, name) ? of.shape[name] : of.catchall;
}
