/** Checks the signers' answers, and turns them into marks on the page. */
import { z } from "zod";
import type { SigningField } from "../../domain/api/documents.ts";
import { refuse } from "../core/refusal.ts";
import { isSignature, quotedLabel } from "./fields.ts";
import type { Mark } from "./pdf/stamp.ts";

/** Lines drawn by hand. Each is a list of x, y, x, y… */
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

interface SigningContext {
  /** The name of the person who fills in the fields. */
  name: string;
  /** The day of signing, `YYYY-MM-DD`. */
  today: string;
}

const MAX_LENGTH = 300;
const MAX_LONG_LENGTH = 4_000;
/** A small number, because all lines are typeset again for each font size that is tried. */
const MAX_LINES = 100;

/** Some of these characters reverse the text around them, so that it would read differently from what was typed. */
const CONTROL_CHARACTERS = /(?!\n)[\p{Cc}\u202a-\u202e\u2066-\u2069]/gu;
const cleanText = (text: string) => text.replace(CONTROL_CHARACTERS, " ").trim();

/** Returns the valid answers. Refuses wrong answers, and missing ones that are required. */
export function readAnswers(
  fields: SigningField[],
  answers: Answers,
  signing: SigningContext,
): Answers {
  const read = fields.flatMap((field): [string, Answer][] => {
    const answer = readAnswer(
      field,
      Object.hasOwn(answers, field.id) ? answers[field.id] : "",
      signing,
    );
    if (answer !== undefined) return [[field.id, answer]];
    if (!field.required) return [];
    throw refuse("INVALID_BODY", `Fill in ${quotedLabel(field)} first.`, { field: field.id });
  });
  return Object.fromEntries(read);
}

function readAnswer(
  field: SigningField,
  answer: Answer | undefined,
  { name, today }: SigningContext,
): Answer | undefined {
  const fail = (why: string) =>
    refuse("INVALID_BODY", `${quotedLabel(field)} ${why}.`, { field: field.id });
  const { type, options = [] } = field;
  if (type === "checkbox") return answer === true ? true : undefined;
  if (type === "date") return today;
  if (typeof answer === "object" && isSignature(field)) {
    return answer.strokes.some((line) => line.length >= 4) ? answer : undefined;
  }
  if (typeof answer !== "string") throw fail("can't be read");
  const text = cleanText(answer) || (type === "name" ? name : "");
  if (!text) return undefined;
  if (text.length > (type === "long_text" ? MAX_LONG_LENGTH : MAX_LENGTH))
    throw fail("is too long");
  if (text.split("\n").length > MAX_LINES) throw fail(`has more than ${MAX_LINES} lines`);
  if (type === "choice" && !options.some((option) => cleanText(option) === text))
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
const PEN_WIDTH = 2.5;

/** Crops the drawing to its lines, so that it fills its box. */
function drawing(strokes: number[][]): string {
  const points = strokes.flatMap((line) =>
    Array.from({ length: Math.floor(line.length / 2) }, (_, at) => line.slice(2 * at, 2 * at + 2)),
  );
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const [x = 0, y = 0] of points) {
    [left, top] = [Math.min(left, x), Math.min(top, y)];
    [right, bottom] = [Math.max(right, x), Math.max(bottom, y)];
  }
  const box = [
    left - PEN_WIDTH,
    top - PEN_WIDTH,
    right - left + 2 * PEN_WIDTH,
    bottom - top + 2 * PEN_WIDTH,
  ];
  const path = strokes.map((line) => `M${line.slice(0, 2)}L${line.slice(line.length > 3 ? 2 : 0)}`);
  return svg(box, PEN_WIDTH, path.join(""));
}
