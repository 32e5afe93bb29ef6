/**
 * Makes sure that what a page draws leaves nothing behind for what is drawn over it. Sloppy programs shrink or turn their
 * whole page and never set that back.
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
import type { Matrix } from "./shown.ts";

/** How documents are saved: packed together, the objects of slightly damaged ones can't be read by others. */
export const PLAINLY = { useObjectStreams: false };

/** Some programs list a page twice, or let pages share a list of what they draw: a mark on one would stand on all. */
export function partPages({ catalog, context }: PDFDocument): void {
  const pages: PDFPageLeaf[] = [];
  catalog.Pages().traverse((node) => node instanceof PDFPageLeaf && pages.push(node));
  const parted = new Set<PDFPageLeaf>();
  for (const [at, page] of pages.entries()) {
    const own = parted.has(page) ? page.clone() : page;
    if (own !== page) {
      catalog.removeLeafNode(at);
      own.setParent(catalog.insertLeafNode(context.register(own), at));
    }
    parted.add(page);
    const contents = own.Contents();
    if (contents instanceof PDFArray) own.set(PDFName.Contents, contents.clone());
  }
}

export function closeContent(document: PDFDocument, page: PDFPage): void {
  const { Contents, Resources } = page.node.normalizedEntries();
  if (!Contents) return;
  const content = Buffer.concat(streamsOf(Contents).flatMap((part) => [part, Buffer.from("\n")]));
  if (isClosed(content.toString("latin1"))) return;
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

/** Draws one of the page's forms where it belongs, and leaves nothing behind either. */
export const drawnAt = (place: Matrix, form: PDFName): PDFOperator[] => [
  PDFOperator.of(Op.PushGraphicsState),
  PDFOperator.of(
    Op.ConcatTransformationMatrix,
    place.map((one) => PDFNumber.of(one)),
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

/** Texts may hold any letters. */
const TEXTS = /\((?:\\.|[^\\()]|\((?:\\.|[^\\()])*\))*\)|<[0-9a-f\s]*>/gis;

/** Where a picture among its lines makes it look open, no harm is done. */
function isClosed(content: string): boolean {
  let depth = 0;
  for (const [letter] of content.replace(TEXTS, " ").matchAll(/(?<![^\s\])>])q(?![^\s[(</])/gi)) {
    depth += letter === "q" ? 1 : -1;
    if (depth < 0) return false;
  }
  return depth === 0;
}
