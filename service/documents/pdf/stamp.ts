/**
 * Lays what people have filled in over the pages of a PDF, in the workshop. Boxes are those of the editor: fractions of the
 * page as it is seen.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { degrees, PDFDocument } from "@cantoo/pdf-lib";
import type { SigningField } from "../../../domain/api/documents.ts";
import { typeset } from "../../ground/paper/typeset.ts";
import { type Certificate, setCertificate } from "./certificate.ts";
import { drawnAt, PLAINLY } from "./content.ts";
import { shownPage } from "./shown.ts";

export type Mark = Pick<SigningField, "page" | "x" | "y" | "w" | "h"> &
  ({ kind: "line" | "lines" | "written"; text: string } | { kind: "drawn"; svg: string });

export interface Stamping {
  pdf: Uint8Array;
  marks: Mark[];
  /** Goes behind the last page. */
  certificate?: Certificate;
}

const MARKS = readFileSync(join(import.meta.dirname, "marks.typ"), "utf8");

export async function stampPdf({ pdf, marks, certificate }: Stamping): Promise<Uint8Array> {
  const document = await PDFDocument.load(pdf, { updateMetadata: false });
  await layOver(document, marks);
  if (certificate) {
    const last = await PDFDocument.load(setCertificate(certificate));
    const pages = await document.copyPages(last, last.getPageIndices());
    for (const page of pages) {
      const { width, height } = document.addPage(page).getMediaBox();
      // Else it is turned and cropped as the document says for all of its pages.
      page.setRotation(degrees(0));
      page.setCropBox(0, 0, width, height);
    }
  }
  return document.save(PLAINLY);
}

export async function layOver(document: PDFDocument, marks: Mark[]): Promise<void> {
  const pages = [...Map.groupBy(marks, ({ page }) => page)].map(([at, held]) => {
    const page = document.getPage(at);
    return { page, held, shown: shownPage(page) };
  });
  if (pages.length === 0) return;
  const sheets = pages.map(({ held, shown: { width, height } }) => ({
    width,
    height,
    marks: held,
  }));
  const overlays = await document.embedPdf(
    typeset(MARKS, { sheets }),
    pages.map((_, at) => at),
  );
  for (const [at, { page, shown }] of pages.entries()) {
    const overlay = overlays[at];
    if (!overlay) throw new Error("A page has lost its marks.");
    page.pushOperators(...drawnAt(shown.toContent, page.node.newXObject("Signed", overlay.ref)));
  }
}
