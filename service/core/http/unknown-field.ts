/** Finds fields of a request that its schema doesn't know. */
import type { z } from "zod";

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

/** Clients may send records back as they were read. These fields are ignored. */
const RECORD_FIELDS = ["id", "user_id", "created_at", "updated_at", "deleted_at"];

/** Returns the path of the first unknown field, or null. The value must have passed the schema. */
export function unknownField(schema: z.ZodType, value: unknown): string | null {
  if (typeof value !== "object" || value === null) return null;
  const definition = definitionOf(schema);
  const { type, options, innerType } = definition;
  if (type === "object" || type === "record" || type === "array") {
    for (const [name, inner] of Object.entries(value)) {
      const part = partOf(definition, name);
      if (!part && RECORD_FIELDS.includes(name)) continue;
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
    // If the value is transformed first, only the second schema knows its fields.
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
