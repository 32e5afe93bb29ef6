/**
 * Draws strikeouts, highlights and drawings that have no appearance of their own. Otherwise a clause that was struck
 * out would be back in the signed document.
 */
import {
  BlendMode,
  type Color,
  cmyk,
  grayscale,
  LineCapStyle,
  PDFArray,
  PDFDict,
  PDFName,
  PDFNumber,
  type PDFPage,
  rgb,
} from "@cantoo/pdf-lib";
import { boundsOf, numbersOf } from "./numbers.ts";

const LINES = { Ink: "InkList", Line: "L", PolyLine: "Vertices", Polygon: "Vertices" } as const;

export function drawMarkup(page: PDFPage, note: PDFDict): void {
  const entry = (name: string) => note.lookup(PDFName.of(name));
  const kind = note.lookupMaybe(PDFName.of("Subtype"), PDFName)?.decodeText() ?? "";
  const color = colorOf(numbersOf(entry("C")));
  if (!color) return;
  const style = entry("BS");
  const width = style instanceof PDFDict ? style.lookup(PDFName.of("W")) : undefined;
  const thickness = width instanceof PDFNumber ? width.asNumber() : 1;
  const opacityEntry = entry("CA");
  const opacity = opacityEntry instanceof PDFNumber ? opacityEntry.asNumber() : 1;
  const border = { borderColor: color, borderWidth: thickness, borderOpacity: opacity };
  const line = (points: number[]) => {
    // SVG counts y downwards.
    const path = points.map((point, at) => (at % 2 ? -point : point).toFixed(2)).join(" ");
    page.drawSvgPath(`M${path}`, { x: 0, y: 0, ...border, borderLineCap: LineCapStyle.Round });
  };

  if (kind in LINES) {
    const list = entry(LINES[kind as keyof typeof LINES]);
    const isNested = kind === "Ink" && list instanceof PDFArray;
    const all = isNested ? list.asArray().map((_, at) => list.lookup(at)) : [list];
    for (const points of all.map((list) => numbersOf(list) ?? [])) {
      if (points.length > 0) line(kind === "Polygon" ? [...points, ...points.slice(0, 2)] : points);
    }
  } else if (kind === "Square" || kind === "Circle") {
    const box = boxesOf(numbersOf(entry("Rect"), 4), 4)[0];
    if (!box) return;
    const { x, y, width, height } = box;
    if (kind === "Square") page.drawRectangle({ ...box, ...border });
    else {
      const [xScale, yScale] = [width / 2, height / 2];
      page.drawEllipse({ x: x + xScale, y: y + yScale, xScale, yScale, ...border });
    }
  } else {
    for (const box of boxesOf(numbersOf(entry("QuadPoints")), 8)) {
      const { x, y, width, height } = box;
      if (kind === "Highlight") {
        page.drawRectangle({ ...box, color, opacity, blendMode: BlendMode.Multiply });
      }
      if (kind === "StrikeOut") line([x, y + height / 2, x + width, y + height / 2]);
      if (kind === "Underline" || kind === "Squiggly") line([x, y, x + width, y]);
    }
  }
}

/** Returns the boxes around each group of `each` numbers. */
function boxesOf(numbers: number[] = [], each: number) {
  return Array.from({ length: Math.floor(numbers.length / each) }, (_, at) => {
    const points = numbers.slice(at * each, (at + 1) * each);
    return boundsOf(
      points.filter((_, at) => at % 2 === 0),
      points.filter((_, at) => at % 2 === 1),
    );
  });
}

/** Returns nothing if the color is transparent. */
function colorOf(parts: number[] = [0]): Color | undefined {
  const [a = 0, b = 0, c = 0, d = 0] = parts.map((part) => Math.max(0, Math.min(part, 1)));
  if (parts.length === 1) return grayscale(a);
  if (parts.length === 3) return rgb(a, b, c);
  return parts.length === 4 ? cmyk(a, b, c, d) : undefined;
}
