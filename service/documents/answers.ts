/** What people fill in, and how it stands on the page. */
import { z } from "zod";
import type { SigningField } from "../../domain/api/documents.ts";
import { refuse } from "../ground/refusal.ts";
import { called, isSignature } from "./fields.ts";
import type { Mark } from "./pdf/stamp.ts";

/** Lines drawn by hand, each as x and y in turn. */
const strokes = z.object({
  strokes: z
    .array(z.array(z.number().min(-1_000).max(10_000)).max(20_000))
    .min(1)
    .max(500),
});

const answerShape = z.union([z.string().max(4_000), z.boolean(), strokes]);
type Answer = z.output<typeof answerShape>;
export type Answers = Record<string, Answer>;
export const answerList = z.record(z.string(), answerShape);

interface Signing {
  /** Of whoever fills it in. */
  name: string;
  /** The day of signing, `YYYY-MM-DD`. */
  today: string;
}

const MOST_LETTERS = 300;
const MOST_IN_LONG = 4_000;
/** Each is set anew for each size that is tried. */
const MOST_LINES = 100;

/** Some of these turn the words around them, so that others are read than were typed. */
const UNSEEN = /(?!\n)[\p{Cc}\u202a-\u202e\u2066-\u2069]/gu;
const cleaned = (text: string) => text.replace(UNSEEN, " ").trim();

/** What is right of it, field by field; refuses what is missing or can't be. */
export function readAnswers(fields: SigningField[], given: Answers, signing: Signing): Answers {
  const read = fields.flatMap((field): [string, Answer][] => {
    const answer = readAnswer(
      field,
      Object.hasOwn(given, field.id) ? given[field.id] : "",
      signing,
    );
    if (answer !== undefined) return [[field.id, answer]];
    if (!field.required) return [];
    throw refuse("INVALID_BODY", `Fill in ${called(field)} first.`, { field: field.id });
  });
  return Object.fromEntries(read);
}

function readAnswer(
  field: SigningField,
  given: Answer | undefined,
  { name, today }: Signing,
): Answer | undefined {
  const fail = (why: string) =>
    refuse("INVALID_BODY", `${called(field)} ${why}.`, { field: field.id });
  const { type, options = [] } = field;
  if (type === "checkbox") return given === true ? true : undefined;
  if (type === "date") return today;
  if (typeof given === "object" && isSignature(field)) {
    return given.strokes.some((line) => line.length >= 4) ? given : undefined;
  }
  if (typeof given !== "string") throw fail("can't be read");
  const text = cleaned(given) || (type === "name" ? name : "");
  if (!text) return undefined;
  if (text.length > (type === "long_text" ? MOST_IN_LONG : MOST_LETTERS)) throw fail("is too long");
  if (text.split("\n").length > MOST_LINES) throw fail(`has more than ${MOST_LINES} lines`);
  if (type === "choice" && !options.some((one) => cleaned(one) === text))
    throw fail("is none of the choices");
  if (type === "answer_date" && !z.iso.date().safeParse(text).success) throw fail("is no date");
  return text;
}

export const marksOf = (fields: SigningField[], answers: Answers): Mark[] =>
  fields.flatMap((field) => {
    const answer = Object.hasOwn(answers, field.id) ? answers[field.id] : undefined;
    return answer === undefined || answer === false ? [] : [markOf(field, answer)];
  });

function markOf(field: SigningField, answer: Answer): Mark {
  const { page, x, y, w, h, type } = field;
  const box = { page, x, y, w, h };
  if (answer === true || answer === false) return { ...box, kind: "drawn", svg: TICK };
  if (typeof answer === "object") return { ...box, kind: "drawn", svg: drawing(answer.strokes) };
  const kind = isSignature(field) ? "written" : type === "long_text" ? "lines" : "line";
  return { ...box, kind, text: answer };
}

const svg = (box: number[], width: number, path: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${box.join(" ")}"><path d="${path}" fill="none" stroke="#14213d" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round"/></svg>`;

const TICK = svg([0, 0, 20, 20], 2.4, "M3 10.5L8 15.5L17 4.5");
const PEN = 2.5;

/** As large as its box allows, wherever on the pad it was drawn. */
function drawing(strokes: number[][]): string {
  const points = strokes.flatMap((line) =>
    Array.from({ length: Math.floor(line.length / 2) }, (_, at) => line.slice(2 * at, 2 * at + 2)),
  );
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const [x = 0, y = 0] of points) {
    [left, top] = [Math.min(left, x), Math.min(top, y)];
    [right, bottom] = [Math.max(right, x), Math.max(bottom, y)];
  }
  const box = [left - PEN, top - PEN, right - left + 2 * PEN, bottom - top + 2 * PEN];
  const path = strokes.map((line) => `M${line.slice(0, 2)}L${line.slice(line.length > 3 ? 2 : 0)}`);
  return svg(box, PEN, path.join(""));
}
