/** Reads lists of numbers from a PDF, and computes boxes around points. */
import { PDFArray, PDFNumber } from "@cantoo/pdf-lib";

/** Returns nothing unless the list has `count` numbers. */
export function numbersOf(list: unknown, count?: number): number[] | undefined {
  if (!(list instanceof PDFArray) || list.size() !== (count ?? list.size())) return undefined;
  const numbers = list.asArray().map((_, at) => list.lookup(at));
  return numbers.every((number) => number instanceof PDFNumber)
    ? numbers.map((number) => number.asNumber())
    : undefined;
}

export function boundsOf(xs: number[], ys: number[]) {
  const [x, y] = [Math.min(...xs), Math.min(...ys)];
  return { x, y, width: Math.max(...xs) - x, height: Math.max(...ys) - y };
}
