/** What others post, in whichever form, as one value that paths lead into. */
import { readBytes } from "../../ground/http/read.ts";
import { refuse } from "../../ground/refusal.ts";

const LARGEST = 64 * 1_024;
const DEEPEST = 32;

type Members = Record<string, unknown>;

export const readPosted = (request: Request): Promise<Buffer> => readBytes(request, LARGEST);

export async function parsePosted(bytes: Buffer, type = ""): Promise<unknown> {
  const isForm = /^(multipart\/form-data|application\/x-www-form-urlencoded)\b/i.test(type);
  const posted = isForm ? unpacked(await readForm(bytes, type)) : readJson(bytes);
  if (isDeeper(posted, DEEPEST)) {
    throw refuse("INVALID_BODY", `This is nested more than ${DEEPEST} levels deep.`);
  }
  return posted;
}

function readJson(bytes: Buffer): unknown {
  try {
    return JSON.parse(bytes.toString("utf8") || "{}");
  } catch {
    throw refuse("INVALID_JSON", "This is neither valid JSON nor a form.");
  }
}

async function readForm(bytes: Buffer, type: string): Promise<Members> {
  const whole = new Response(new Uint8Array(bytes), { headers: { "content-type": type } });
  const form = await whole.formData().catch(() => {
    throw refuse("INVALID_BODY", "This form can't be read.");
  });
  // Names come from strangers, so nothing may be inherited.
  const posted: Members = Object.create(null);
  for (const [name, value] of form) {
    put(posted, pathOf(name), typeof value === "string" ? value : value.name);
  }
  return posted;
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
