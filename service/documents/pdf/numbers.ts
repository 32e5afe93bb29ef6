/** Lists of numbers in a PDF, and the boxes around points. */
import { PDFArray, PDFNumber } from "@cantoo/pdf-lib";

/** As many as `count`, unless any number of them will do. */
export function numbersOf(list: unknown, count?: number): number[] | undefined {
  if (!(list instanceof PDFArray) || list.size() !== (count ?? list.size())) return undefined;
  const numbers = list.asArray().map((_, at) => list.lookup(at));
  return numbers.every((one) => one instanceof PDFNumber)
    ? numbers.map((one) => one.asNumber())
    : undefined;
}

export function boundsOf(xs: number[], ys: number[]) {
  const [x, y] = [Math.min(...xs), Math.min(...ys)];
  return { x, y, width: Math.max(...xs) - x, height: Math.max(...ys) - y };
}
