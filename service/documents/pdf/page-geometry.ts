/** Converts positions on the visible page, which may be rotated and cropped, into coordinates of its content. */
import type { PDFPage } from "@cantoo/pdf-lib";
import { PDFName, PDFNumber } from "@cantoo/pdf-lib";
import type { PdfPageSize } from "../../../domain/api/documents.ts";

export type Matrix = [number, number, number, number, number, number];

export interface PageGeometry extends PdfPageSize {
  /** Converts from points, counted from the lower left corner of the visible page. */
  toContent: Matrix;
}

export function pageGeometry(page: PDFPage): PageGeometry {
  const { x, y, width, height } = page.getCropBox();
  const unitEntry = page.node.lookup(PDFName.of("UserUnit"));
  // Other programs ignore an invalid unit.
  const unit =
    unitEntry instanceof PDFNumber && unitEntry.asNumber() > 0 ? unitEntry.asNumber() : 1;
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
