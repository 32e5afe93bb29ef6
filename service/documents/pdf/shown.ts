/** Where a point of a page as people see it, turned and cropped, lies in the coordinates of its content. */
import type { PDFPage } from "@cantoo/pdf-lib";
import { PDFName, PDFNumber } from "@cantoo/pdf-lib";
import type { PdfPageSize } from "../../../domain/api/documents.ts";

export type Matrix = [number, number, number, number, number, number];

export interface Shown extends PdfPageSize {
  /** From points, counted from the lower left corner as it is seen. */
  toContent: Matrix;
}

export function shownPage(page: PDFPage): Shown {
  const { x, y, width, height } = page.getCropBox();
  const given = page.node.lookup(PDFName.of("UserUnit"));
  // Others take one that can't be for none.
  const unit = given instanceof PDFNumber && given.asNumber() > 0 ? given.asNumber() : 1;
  const turn = page.getRotation().angle;
  const s = 1 / unit;
  const toContent = {
    0: [s, 0, 0, s, x, y],
    90: [0, s, -s, 0, x + width, y],
    180: [-s, 0, 0, -s, x + width, y + height],
    270: [0, -s, s, 0, x, y + height],
  }[turn] as Matrix;
  const isUpright = turn % 180 === 0;
  return {
    width: (isUpright ? width : height) * unit,
    height: (isUpright ? height : width) * unit,
    toContent,
  };
}
