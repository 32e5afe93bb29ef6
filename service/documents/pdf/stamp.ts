/** Draws answers over the pages of a PDF, in a worker process. Positions are fractions of the visible page. */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { degrees, PDFDocument } from "@cantoo/pdf-lib";
import type { SigningField } from "../../../domain/api/documents.ts";
import { typeset } from "../../core/paper/typeset.ts";
import { type Certificate, setCertificate } from "./certificate.ts";
import { drawForm, SAVE_OPTIONS } from "./content.ts";
import { pageGeometry } from "./page-geometry.ts";

export type Mark = Pick<SigningField, "page" | "x" | "y" | "w" | "h"> &
  ({ kind: "line" | "lines" | "written"; text: string } | { kind: "drawn"; svg: string });

export interface StampInput {
  pdf: Uint8Array;
  marks: Mark[];
  /** Added after the last page. */
  certificate?: Certificate;
}

const MARKS_TEMPLATE = readFileSync(join(import.meta.dirname, "marks.typ"), "utf8");

export async function stampPdf({ pdf, marks, certificate }: StampInput): Promise<Uint8Array> {
  const document = await PDFDocument.load(pdf, { updateMetadata: false });
  await addMarks(document, marks);
  if (certificate) {
    const last = await PDFDocument.load(setCertificate(certificate));
    const pages = await document.copyPages(last, last.getPageIndices());
    for (const page of pages) {
      const { width, height } = document.addPage(page).getMediaBox();
      // Otherwise the page inherits the rotation and crop box of the document.
      page.setRotation(degrees(0));
      page.setCropBox(0, 0, width, height);
    }
  }
  return document.save(SAVE_OPTIONS);
}

export async function addMarks(document: PDFDocument, marks: Mark[]): Promise<void> {
  const pages = [...Map.groupBy(marks, ({ page }) => page)].map(([at, pageMarks]) => {
    const page = document.getPage(at);
    return { page, pageMarks, geometry: pageGeometry(page) };
  });
  if (pages.length === 0) return;
  const sheets = pages.map(({ pageMarks, geometry: { width, height } }) => ({
    width,
    height,
    marks: pageMarks,
  }));
  const overlays = await document.embedPdf(
    typeset(MARKS_TEMPLATE, { sheets }),
    pages.map((_, at) => at),
  );
  for (const [at, { page, geometry }] of pages.entries()) {
    const overlay = overlays[at];
    if (!overlay) throw new Error("A page has lost its marks.");
    page.pushOperators(
      ...drawForm(geometry.toContent, page.node.newXObject("Signed", overlay.ref)),
    );
  }
}
