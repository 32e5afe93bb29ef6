/**
 * Draws annotations (form fields, notes, stamps) into the page itself. Otherwise they would cover the signatures, and
 * could be moved later.
 */
import {
  PDFBool,
  PDFDict,
  type PDFDocument,
  PDFDropdown,
  PDFHexString,
  PDFName,
  PDFNumber,
  type PDFOperator,
  type PDFPage,
  PDFRef,
  PDFStream,
  PDFString,
  PDFTextField,
} from "@cantoo/pdf-lib";
import type { SigningField } from "../../../domain/api/documents.ts";
import { drawForm } from "./content.ts";
import { drawMarkup } from "./markup.ts";
import { boundsOf, numbersOf } from "./numbers.ts";
import { type Matrix, pageGeometry } from "./page-geometry.ts";

const name = PDFName.of;
const HIDDEN = 2;
const NO_VIEW = 32;

/** Texts that still have to be typeset, by the form field or note that holds them. */
export type Texts = Map<PDFDict, string>;

/** The characters of the standard font, on one line. */
const PLAIN = /^[\x20-\x7e\xa0-\xff]*$/;

/**
 * Draws the values of form fields, because some programs only store them. Returns the texts that the standard font
 * can't show.
 */
export function drawFormFields(document: PDFDocument): Texts {
  const texts: Texts = new Map();
  const form = document.catalog.lookupMaybe(name("AcroForm"), PDFDict);
  if (!form) return texts;
  const needsAppearances = form.lookup(name("NeedAppearances")) === PDFBool.True;
  for (const field of document.getForm().getFields()) {
    try {
      const text = field instanceof PDFTextField ? field.getText() : undefined;
      const hasText = field instanceof PDFTextField || field instanceof PDFDropdown;
      if (field.needsAppearancesUpdate() || (needsAppearances && hasText)) {
        if (text && !PLAIN.test(text)) {
          for (const { dict } of field.acroField.getWidgets()) texts.set(dict, text);
          (field as PDFTextField).setText("");
        }
        (
          field as unknown as { defaultUpdateAppearances(font: unknown): void }
        ).defaultUpdateAppearances(document.getForm().getDefaultFont());
      }
    } catch {
      // The field keeps the appearance from its own program.
    }
  }
  return texts;
}

/** Returns the texts on this page that still have to be typeset. */
export function flatten(page: PDFPage, texts: Texts): FilledBox[] {
  const notes = page.node.Annots();
  if (!notes) return [];
  const filled: FilledBox[] = [];
  const operators: PDFOperator[] = [];
  for (let at = 0; at < notes.size(); at++) {
    const note = notes.lookup(at);
    if (!(note instanceof PDFDict) || !isShown(note)) continue;
    const drawn = appearanceOf(note);
    const text = drawn ? texts.get(note) : freeTextOf(note);
    if (text) filled.push({ text, ...boxOf(page, note) });
    if (!drawn) {
      drawMarkup(page, note);
      continue;
    }
    operators.push(...drawForm(drawn.matrix, page.node.newXObject("Note", drawn.form)));
  }
  page.node.delete(name("Annots"));
  if (operators.length > 0) page.pushOperators(...operators);
  return filled;
}

type FilledBox = Pick<SigningField, "x" | "y" | "w" | "h"> & { text: string };

/** Points, for the border that most text boxes have. */
const INSET = 2;

function boxOf(page: PDFPage, note: PDFDict): Omit<FilledBox, "text"> {
  const { width, height, toContent } = pageGeometry(page);
  const [a, b, c, d, e, f] = toContent;
  const [x0 = 0, y0 = 0, x1 = 0, y1 = 0] = numbersOf(note.lookup(name("Rect")), 4) ?? [];
  const box = boundsOf([x0, x1], [y0, y1]);
  const inset = Math.min(INSET, box.width / 4, box.height / 4);
  const corners = [
    [box.x + inset - e, box.y + inset - f],
    [box.x + box.width - inset - e, box.y + box.height - inset - f],
  ];
  const size = a * d - b * c;
  const seen = boundsOf(
    corners.map(([x = 0, y = 0]) => (d * x - c * y) / size / width),
    corners.map(([x = 0, y = 0]) => (a * y - b * x) / size / height),
  );
  return { x: seen.x, y: 1 - seen.y - seen.height, w: seen.width, h: seen.height };
}

function isShown(note: PDFDict): boolean {
  const flags = note.lookupMaybe(name("F"), PDFNumber)?.asNumber() ?? 0;
  return note.get(name("Subtype")) !== name("Popup") && !(flags & (HIDDEN | NO_VIEW));
}

/** Returns the text of a free text note that has no appearance of its own. */
function freeTextOf(note: PDFDict): string | undefined {
  const words = note.lookup(name("Contents"));
  const isOnPage = note.get(name("Subtype")) === name("FreeText");
  const isText = words instanceof PDFString || words instanceof PDFHexString;
  return isOnPage && isText ? words.decodeText() : undefined;
}

function appearanceOf(note: PDFDict): { form: PDFRef; matrix: Matrix } | undefined {
  const appearances = note.lookup(name("AP"));
  if (!(appearances instanceof PDFDict)) return undefined;
  let form = appearances.get(name("N"));
  const states = appearances.lookup(name("N"));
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
  const placement = placementOf(box, matrix as Matrix, target);
  return placement && { form, matrix: placement };
}

/** Returns the matrix that moves the appearance, transformed by its own matrix, into the note's rectangle. */
function placementOf(box: number[], matrix: Matrix, target: number[]): Matrix | undefined {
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
