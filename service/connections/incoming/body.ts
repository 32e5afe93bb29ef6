/** What others post, in whichever form, as one value that paths lead into. */
import type { Context } from "hono";
import { readArriving } from "../../ground/http/arriving.ts";
import { MOST_FIELDS } from "../../ground/http/read.ts";
import { refuse } from "../../ground/refusal.ts";

const LARGEST = 64 * 1_024;
const DEEPEST = 32;

type Members = Record<string, unknown>;

export const readPosted = (c: Context): Promise<Buffer> => readArriving(c, LARGEST);

export async function parsePosted(bytes: Buffer, type = ""): Promise<unknown> {
  const [, kind] = /^(multipart\/form-data|application\/x-www-form-urlencoded)\b/i.exec(type) ?? [];
  const posted = kind ? unpacked(await readForm(bytes, type, kind)) : readJson(textIn(bytes, type));
  if (isDeeper(posted, DEEPEST)) {
    throw refuse("INVALID_BODY", `This is nested more than ${DEEPEST} levels deep.`);
  }
  return posted;
}

/** In the letters that the sender names. Older programs have some of their own, and don't say so. */
function textIn(bytes: Uint8Array, type: string): string {
  const [, charset = "utf-8"] = /\bcharset\s*=\s*"?([\w.:-]+)/i.exec(type) ?? [];
  for (const name of [charset, "utf-8"]) {
    try {
      return new TextDecoder(name, { fatal: true }).decode(bytes);
    } catch {
      // Another one may fit.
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
  // Names come from strangers, so nothing may be inherited.
  const posted: Members = Object.create(null);
  for (const [name, value] of form) {
    put(posted, pathOf(name), typeof value === "string" ? value : value.name);
  }
  return posted;
}

/** Of files, only the names are used, so their bytes may change. */
function partsIn(bytes: Buffer, type: string): Promise<FormData> {
  const whole = new Response(textIn(bytes, type), { headers: { "content-type": type } });
  return whole.formData().catch(() => {
    throw refuse("INVALID_BODY", "This form can't be read.");
  });
}

/** Each letter beyond ASCII is written as its bytes: "M%FCller". */
function pairsIn(bytes: Buffer, type: string): [string, string][] {
  const read = (text: string) => {
    const letters = text
      .replaceAll("+", " ")
      .replace(/%([\da-f]{2})/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16)));
    return textIn(Buffer.from(letters, "latin1"), type);
  };
  const pairs = bytes.toString("latin1").split("&", MOST_FIELDS + 1);
  if (pairs.length > MOST_FIELDS) {
    throw refuse("INVALID_BODY", "The form holds too many fields.");
  }
  return pairs.filter(Boolean).map((pair) => {
    const [name = "", ...value] = pair.split("=");
    return [read(name), read(value.join("="))];
  });
}

/** `q3_name[first]` lies in `q3_name`; `tags[]` is one of a list. */
function pathOf(name: string): string[] {
  const parts = /^([^[\]]+)((?:\[[^[\]]*\])+)$/.exec(name);
  if (!parts) return [name];
  const [, first = "", rest = ""] = parts;
  const path = [first, ...rest.slice(1, -1).split("][")];
  if (path.at(-1) === "") path.pop();
  if (path.length > DEEPEST) {
    throw refuse("INVALID_BODY", `This is nested more than ${DEEPEST} levels deep.`);
  }
  return path;
}

function put(members: Members, [name = "", ...rest]: string[], value: string): void {
  const there = members[name];
  if (rest.length > 0) {
    const isOpen = typeof there === "object" && there !== null && !Array.isArray(there);
    const inner: Members = isOpen ? (there as Members) : Object.create(null);
    members[name] = inner;
    put(inner, rest, value);
  } else if (Array.isArray(there)) there.push(value);
  else members[name] = there === undefined ? value : [there, value];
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

const isDeeper = (value: unknown, most: number): boolean =>
  typeof value === "object" &&
  value !== null &&
  (most === 0 || Object.values(value).some((member) => isDeeper(member, most - 1)));
