/**
 * Draws what lies on a page (filled in forms, notes, stamps) into the page itself. It would else lie over what is signed,
 * and could be moved away afterwards.
 */
import {
  PDFOperatorNames as Op,
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  PDFNumber,
  PDFOperator,
  type PDFPage,
  PDFRef,
  PDFStream,
} from "@cantoo/pdf-lib";
import type { Matrix } from "./shown.ts";

const name = PDFName.of;
const HIDDEN = 2;
const NOT_SHOWN = 32;

/** Some programs only store what was filled in, and leave it to others to draw that. */
export function withAppearances(document: PDFDocument): void {
  if (!document.catalog.has(name("AcroForm"))) return;
  for (const field of document.getForm().getFields()) {
    try {
      if (field.needsAppearancesUpdate()) {
        (
          field as unknown as { defaultUpdateAppearances(font: unknown): void }
        ).defaultUpdateAppearances(document.getForm().getDefaultFont());
      }
    } catch {
      // It stands there as far as its own program has drawn it.
    }
  }
}

export function flatten(page: PDFPage): void {
  const notes = page.node.Annots();
  if (!notes) return;
  const operators: PDFOperator[] = [];
  for (let at = 0; at < notes.size(); at++) {
    const note = notes.lookupMaybe(at, PDFDict);
    const drawn = note && appearanceOf(note);
    if (!drawn) continue;
    const key = page.node.newXObject("Note", drawn.form);
    operators.push(
      PDFOperator.of(Op.PushGraphicsState),
      PDFOperator.of(
        Op.ConcatTransformationMatrix,
        drawn.place.map((one) => PDFNumber.of(one)),
      ),
      PDFOperator.of(Op.DrawObject, [key]),
      PDFOperator.of(Op.PopGraphicsState),
    );
  }
  page.node.delete(name("Annots"));
  if (operators.length > 0) page.pushOperators(...operators);
}

function appearanceOf(note: PDFDict): { form: PDFRef; place: Matrix } | undefined {
  const flags = note.lookupMaybe(name("F"), PDFNumber)?.asNumber() ?? 0;
  const isPopup = note.get(name("Subtype")) === name("Popup");
  if (isPopup || flags & (HIDDEN | NOT_SHOWN)) return undefined;
  const looks = note.lookup(name("AP"));
  if (!(looks instanceof PDFDict)) return undefined;
  let form = looks.get(name("N"));
  const states = looks.lookup(name("N"));
  if (states instanceof PDFDict) {
    const state = note.lookup(name("AS"));
    form = state instanceof PDFName ? states.get(state) : undefined;
  }
  if (!(form instanceof PDFRef)) return undefined;
  const stream = note.context.lookup(form);
  const box = stream instanceof PDFStream && numbersOf(stream.dict.lookup(name("BBox")), 4);
  const target = numbersOf(note.lookup(name("Rect")), 4);
  if (!box || !target) return undefined;
  stream.dict.set(name("Subtype"), name("Form"));
  const matrix = numbersOf(stream.dict.lookup(name("Matrix")), 6) ?? [1, 0, 0, 1, 0, 0];
  const place = placing(box, matrix as Matrix, target);
  return place && { form, place };
}

/** Brings the appearance, as its own matrix turns it, to where the note lies. */
function placing(box: number[], matrix: Matrix, target: number[]): Matrix | undefined {
  const [a, b, c, d, e, f] = matrix;
  const [x0 = 0, y0 = 0, x1 = 0, y1 = 0] = box;
  const corners = [x0, x1].flatMap((x) =>
    [y0, y1].map((y) => [a * x + c * y + e, b * x + d * y + f]),
  );
  const from = boundsOf(
    corners.map(([x = 0]) => x),
    corners.map(([, y = 0]) => y),
  );
  const to = boundsOf([target[0] ?? 0, target[2] ?? 0], [target[1] ?? 0, target[3] ?? 0]);
  if (from.width === 0 || from.height === 0) return undefined;
  const [sx, sy] = [to.width / from.width, to.height / from.height];
  return [sx, 0, 0, sy, to.x - from.x * sx, to.y - from.y * sy];
}

function boundsOf(xs: number[], ys: number[]) {
  const [x, y] = [Math.min(...xs), Math.min(...ys)];
  return { x, y, width: Math.max(...xs) - x, height: Math.max(...ys) - y };
}

function numbersOf(list: unknown, count: number): number[] | undefined {
  if (!(list instanceof PDFArray) || list.size() !== count) return undefined;
  const numbers = list.asArray().map((_, at) => list.lookup(at));
  return numbers.every((one) => one instanceof PDFNumber)
    ? numbers.map((one) => one.asNumber())
    : undefined;
}
