/**
 * Keeps the drawing state of a page's content from affecting marks that are drawn over it. Some programs scale or
 * rotate the whole page and never reset that.
 */
import {
  decodePDFRawStream,
  PDFOperatorNames as Op,
  PDFArray,
  PDFContentStream,
  type PDFDocument,
  PDFName,
  PDFNumber,
  PDFOperator,
  type PDFPage,
  PDFPageLeaf,
  PDFRawStream,
} from "@cantoo/pdf-lib";
import type { Matrix } from "./page-geometry.ts";

/** Without object streams, because other programs can't read these in slightly damaged documents. */
export const SAVE_OPTIONS = { useObjectStreams: false };

/**
 * In some files a page is listed twice, or pages share their content, so a mark on one page would appear on both.
 * Copies such pages.
 */
export function separatePages({ catalog, context }: PDFDocument): void {
  const pages: PDFPageLeaf[] = [];
  catalog.Pages().traverse((node) => node instanceof PDFPageLeaf && pages.push(node));
  const seen = new Set<PDFPageLeaf>();
  for (const [at, page] of pages.entries()) {
    const copy = seen.has(page) ? page.clone() : page;
    if (copy !== page) {
      catalog.removeLeafNode(at);
      copy.setParent(catalog.insertLeafNode(context.register(copy), at));
    }
    seen.add(page);
    const contents = copy.Contents();
    if (contents instanceof PDFArray) copy.set(PDFName.Contents, contents.clone());
  }
}

export function isolateContent(document: PDFDocument, page: PDFPage): void {
  const { Contents, Resources } = page.node.normalizedEntries();
  if (!Contents) return;
  const content = Buffer.concat(streamsOf(Contents).flatMap((part) => [part, Buffer.from("\n")]));
  if (isBalanced(content.toString("latin1"))) return;
  const { context } = document;
  const { x, y, width, height } = page.getMediaBox();
  const form = context.flateStream(content, {
    Type: "XObject",
    Subtype: "Form",
    BBox: [x, y, x + width, y + height],
    Resources,
  });
  const drawn = context.stream("/Page Do");
  page.node.set(PDFName.Contents, context.obj([context.register(drawn)]));
  page.node.set(PDFName.Resources, context.obj({ XObject: { Page: context.register(form) } }));
}

/** Draws a form at its place, without affecting later drawing. */
export const drawForm = (matrix: Matrix, form: PDFName): PDFOperator[] => [
  PDFOperator.of(Op.PushGraphicsState),
  PDFOperator.of(
    Op.ConcatTransformationMatrix,
    matrix.map((number) => PDFNumber.of(number)),
  ),
  PDFOperator.of(Op.DrawObject, [form]),
  PDFOperator.of(Op.PopGraphicsState),
];

function streamsOf(contents: PDFArray): Uint8Array[] {
  return contents.asArray().map((_, at) => {
    const stream = contents.lookup(at);
    if (stream instanceof PDFRawStream) return decodePDFRawStream(stream).decode();
    if (stream instanceof PDFContentStream) return stream.getUnencodedContents();
    throw new Error("A page draws what can't be read.");
  });
}

/** Removes texts, because they could contain the letters that are counted. */
const STRINGS = /\((?:\\.|[^\\()]|\((?:\\.|[^\\()])*\))*\)|<[0-9a-f\s]*>/gis;

/** An image in the content may look unbalanced. Then the page is only wrapped without need. */
function isBalanced(content: string): boolean {
  let depth = 0;
  for (const [operator] of content
    .replace(STRINGS, " ")
    .matchAll(/(?<![^\s\])>])q(?![^\s[(</])/gi)) {
    depth += operator === "q" ? 1 : -1;
    if (depth < 0) return false;
  }
  return depth === 0;
}
