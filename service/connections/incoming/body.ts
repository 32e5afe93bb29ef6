/** Reads posted JSON and forms into one value, from which a mapping takes its fields. */
import type { Context } from "hono";
import { MAX_FIELDS } from "../../core/http/read.ts";
import { readRequestBytes } from "../../core/http/read-bytes.ts";
import { refuse } from "../../core/refusal.ts";

const MAX_BYTES = 64 * 1_024;
const MAX_DEPTH = 32;

type Members = Record<string, unknown>;

export const readPosted = (c: Context): Promise<Buffer> => readRequestBytes(c, MAX_BYTES);

export async function parsePosted(bytes: Buffer, type = ""): Promise<unknown> {
  const [, kind] = /^(multipart\/form-data|application\/x-www-form-urlencoded)\b/i.exec(type) ?? [];
  const posted = kind ? unpacked(await readForm(bytes, type, kind)) : readJson(textIn(bytes, type));
  if (isDeeper(posted, MAX_DEPTH)) {
    throw refuse("INVALID_BODY", `This is nested more than ${MAX_DEPTH} levels deep.`);
  }
  return posted;
}

/** Uses the charset that the sender names. Some older programs send windows-1252 without saying so. */
export function textIn(bytes: Uint8Array, type: string): string {
  const [, charset = "utf-8"] = /\bcharset\s*=\s*"?([\w.:-]+)/i.exec(type) ?? [];
  for (const name of [charset, "utf-8"]) {
    try {
      return new TextDecoder(name, { fatal: true }).decode(bytes);
    } catch {
      // Try the next charset.
    }
  }
  return new TextDecoder("windows-1252").decode(bytes);
}

function readJson(text: string): unknown {
  try {
    return JSON.parse(text || "{}");
  } catch {
    throw refuse("INVALID_JSON", "This is neither valid JSON nor a form.");
  }
}

async function readForm(bytes: Buffer, type: string, kind: string): Promise<Members> {
  const isPlain = kind.toLowerCase().startsWith("application");
  const form = isPlain ? pairsIn(bytes, type) : await partsIn(bytes, type);
  // Anyone can choose the names, so the object must not inherit anything.
  const posted: Members = Object.create(null);
  for (const [name, value] of form) {
    put(posted, pathOf(name), typeof value === "string" ? value : value.name);
  }
  return posted;
}

/** Only the names of files are used, so their content may be decoded wrongly. */
function partsIn(bytes: Buffer, type: string): Promise<FormData> {
  const whole = new Response(textIn(bytes, type), { headers: { "content-type": type } });
  return whole.formData().catch(() => {
    throw refuse("INVALID_BODY", "This form can't be read.");
  });
}

/** Letters beyond ASCII come as the bytes of their charset, such as "M%FCller". */
function pairsIn(bytes: Buffer, type: string): [string, string][] {
  const read = (text: string) => {
    const letters = text
      .replaceAll("+", " ")
      .replace(/%([\da-f]{2})/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16)));
    return textIn(Buffer.from(letters, "latin1"), type);
  };
  const pairs = bytes.toString("latin1").split("&", MAX_FIELDS + 1);
  if (pairs.length > MAX_FIELDS) {
    throw refuse("INVALID_BODY", "The form holds too many fields.");
  }
  return pairs.filter(Boolean).map((pair) => {
    const [name = "", ...value] = pair.split("=");
    return [read(name), read(value.join("="))];
  });
}

/** Splits `q3_name[first]` into `q3_name` and `first`. `tags[]` is an entry of the list `tags`. */
function pathOf(name: string): string[] {
  const parts = /^([^[\]]+)((?:\[[^[\]]*\])+)$/.exec(name);
  if (!parts) return [name];
  const [, first = "", rest = ""] = parts;
  const path = [first, ...rest.slice(1, -1).split("][")];
  if (path.at(-1) === "") path.pop();
  if (path.length > MAX_DEPTH) {
    throw refuse("INVALID_BODY", `This is nested more than ${MAX_DEPTH} levels deep.`);
  }
  return path;
}

function put(members: Members, [name = "", ...rest]: string[], value: string): void {
  const current = members[name];
  if (rest.length > 0) {
    const isOpen = typeof current === "object" && current !== null && !Array.isArray(current);
    const inner: Members = isOpen ? (current as Members) : Object.create(null);
    members[name] = inner;
    put(inner, rest, value);
  } else if (Array.isArray(current)) current.push(value);
  else members[name] = current === undefined ? value : [current, value];
}

/** Jotform sends the answers as JSON within a form. */
function unpacked(form: Members): Members {
  const { rawRequest } = form;
  if (typeof rawRequest !== "string") return form;
  try {
    const answers = JSON.parse(rawRequest);
    return typeof answers === "object" ? Object.assign(form, answers) : form;
  } catch {
    return form;
  }
}

const isDeeper = (value: unknown, maxDepth: number): boolean =>
  typeof value === "object" &&
  value !== null &&
  (maxDepth === 0 || Object.values(value).some((member) => isDeeper(member, maxDepth - 1)));
