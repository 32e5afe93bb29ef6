import { execFileSync, spawnSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  degrees,
  PDFBool,
  PDFDocument,
  PDFHexString,
  PDFName,
  StandardFonts,
} from "@cantoo/pdf-lib";
import { getDocument } from "pdfjs-dist/legacy/build/pdf.mjs";
import { expect, test } from "vitest";
import { drawPage } from "./draw.ts";
import { readPdf } from "./read.ts";
import { type Mark, stampPdf } from "./stamp.ts";

type Box = [x: number, y: number, width: number, height: number];
interface Sheet {
  turn?: number;
  crop?: Box;
  unit?: number;
  /** The first content of the page. */
  content?: string;
}

const CROP: Box = [50, 80, 450, 700];
const SHEETS: Sheet[] = [
  {},
  { turn: 90 },
  { turn: 180 },
  { turn: -90 },
  { crop: CROP },
  { crop: CROP, turn: 90 },
  { crop: CROP, turn: 180 },
  { crop: CROP, turn: 270 },
  // The crop box is larger than the page.
  { crop: [-50, 100, 2_000, 400], turn: 90 },
  { unit: 2 },
  // Leaves the page scaled down, with too many or too few "Q" operators.
  { content: "q .1 0 0 .1 9 9 cm q" },
  { content: "Q Q .1 0 0 .1 9 9 cm (q) Tj", turn: 90 },
];
const MARK = { x: 0.4, y: 0.3, w: 0.28, h: 0.05, kind: "line", text: "Tessier" } as const;

async function pdfWith(sheets: Sheet[]): Promise<Uint8Array> {
  const document = await PDFDocument.create();
  for (const { turn = 0, crop, unit, content = "" } of sheets) {
    const page = document.addPage([595, 842]);
    if (crop) page.setCropBox(...crop);
    if (unit) page.node.set(PDFName.of("UserUnit"), document.context.obj(unit));
    page.setRotation(degrees(turn));
    const stream = document.context.register(document.context.stream(content));
    page.node.set(PDFName.Contents, stream);
  }
  return document.save();
}

const signed = await readPdf(await pdfWith(SHEETS)).then(async ({ pdf, pages }) => {
  const marks = pages.map((_, page): Mark => ({ ...MARK, page }));
  return { pages, pdf: await stampPdf({ pdf, marks }) };
});

/**
 * `x` is the left end of the word and `middle` the middle of its height, from the upper left corner of the visible
 * page.
 */
function expectInPlace(at: number, x: number, middle: number): void {
  const { width, height } = signed.pages[at] ?? { width: 0, height: 0 };
  expect(Math.abs(x - MARK.x * width)).toBeLessThan(1);
  expect(Math.abs(middle - (MARK.y + MARK.h / 2) * height)).toBeLessThan(1);
}

test("a mark is where the editor showed it, on all kinds of pages", async () => {
  const document = await getDocument({ data: new Uint8Array(signed.pdf), verbosity: 0 }).promise;
  for (const at of SHEETS.keys()) {
    const page = await document.getPage(at + 1);
    const viewport = page.getViewport({ scale: 1 });
    const { items, styles } = await page.getTextContent();
    const word = items.find((item) => "str" in item && item.str === MARK.text);
    if (!word || !("str" in word)) throw new Error(`Page ${at + 1} has no mark.`);
    const [x, base] = viewport.convertToViewportPoint(word.transform[4], word.transform[5]);
    const { ascent = 0, descent = 0 } = styles[word.fontName] ?? {};
    const size = word.height * (SHEETS[at]?.unit ?? 1);
    expectInPlace(at, x, base - ((ascent + descent) / 2) * size);
  }
});

const hasPoppler = !spawnSync("pdftotext", ["-v"]).error;

test.runIf(hasPoppler)("another PDF program finds the marks at the same place", () => {
  const path = join(tmpdir(), `halvery-marks-${process.pid}.pdf`);
  writeFileSync(path, signed.pdf);
  const words = [
    ...execFileSync("pdftotext", ["-q", "-bbox", path, "-"], { encoding: "utf8" }).matchAll(
      /xMin="(.+)" yMin="(.+)" xMax=".+" yMax="(.+)">Tessier/g,
    ),
  ];
  expect(words).toHaveLength(SHEETS.length);
  for (const [at, [, x, top, bottom]] of words.entries()) {
    const unit = SHEETS[at]?.unit ?? 1;
    expectInPlace(at, Number(x) * unit, ((Number(top) + Number(bottom)) / 2) * unit);
  }
});

test("form values become part of the page, and scripts are removed", async () => {
  const document = await PDFDocument.create();
  const page = document.addPage();
  const field = document.getForm().createTextField("name");
  field.setText("Filled");
  field.addToPage(page, { x: 50, y: 50, width: 100, height: 20 });
  // Some programs don't draw the values themselves.
  const undrawn = document.getForm().createTextField("left");
  undrawn.addToPage(page, { x: 50, y: 90, width: 100, height: 20 });
  undrawn.acroField.dict.set(PDFName.of("V"), PDFHexString.fromText("Łukasz"));
  document.getForm().acroForm.dict.set(PDFName.of("NeedAppearances"), PDFBool.True);
  document.addJavaScript("act", "app.alert(1)");
  const { pdf } = await readPdf(await document.save());
  const read = await getDocument({ data: new Uint8Array(pdf), verbosity: 0 }).promise;
  const first = await read.getPage(1);
  const { items } = await first.getTextContent();
  expect(items.flatMap((item) => ("str" in item && item.str) || [])).toEqual(["Filled", "Łukasz"]);
  expect(await first.getAnnotations()).toEqual([]);
  expect(await read.getJSActions()).toBeNull();
});

test("a mark is on its own page only, and the certificate is upright", async () => {
  const document = await PDFDocument.create();
  const page = document.addPage([400, 600]);
  const all = document.catalog.Pages();
  all.set(PDFName.of("Rotate"), document.context.obj(90));
  all.set(PDFName.of("CropBox"), document.context.obj([0, 0, 200, 200]));
  page.node.delete(PDFName.of("Rotate"));
  // Some programs list one page twice.
  all.Kids().push(page.ref);
  all.set(PDFName.of("Count"), document.context.obj(2));
  const { pdf } = await readPdf(await document.save());
  const stamped = await stampPdf({
    pdf,
    marks: [{ ...MARK, page: 1 }],
    certificate: { size: "A4", title: "Lease", facts: [], signers: [], history: [] },
  });
  const read = await getDocument({ data: stamped, verbosity: 0 }).promise;
  const texts = async (at: number) => {
    const { items } = await (await read.getPage(at)).getTextContent();
    return items.map((item) => "str" in item && item.str).join("");
  };
  expect([await texts(1), await texts(2)]).toEqual(["", MARK.text]);
  const last = await read.getPage(3);
  expect(last.rotate).toBe(0);
  expect(last.view.map(Math.round)).toEqual([0, 0, 595, 842]);
});

test("notes without an appearance of their own are drawn", async () => {
  const drawNote = async (note: object) => {
    const document = await PDFDocument.create();
    const page = document.addPage();
    const about = { Type: "Annot", Rect: [50, 50, 250, 80], F: 4, ...note };
    page.node.set(PDFName.of("Annots"), document.context.obj([about]));
    const { pdf } = await readPdf(await document.save());
    return drawPage({ pdf, page: 0, marks: [] });
  };
  const blank = await drawNote({ Subtype: "Popup" });
  const area = { QuadPoints: [50, 80, 250, 80, 50, 50, 250, 50] };
  for (const note of [
    { Subtype: "StrikeOut", ...area },
    { Subtype: "Highlight", ...area, C: [1, 1, 0] },
    { Subtype: "Ink", InkList: [[50, 50, 90, 80, 250, 60]] },
    { Subtype: "Circle" },
    { Subtype: "FreeText", Contents: PDFHexString.fromText("900 a month") },
  ]) {
    expect(Buffer.compare(blank, await drawNote(note)), note.Subtype).not.toBe(0);
  }
});

/** Builds a page with a layer. `all` are the settings of the file, `condition` those of the page. */
async function pdfWithLayer(layer: object, all = {}, condition = {}): Promise<Uint8Array> {
  const document = await PDFDocument.create();
  const { context } = document;
  const group = context.register(context.obj({ Type: "OCG", Name: "Amount", ...layer }));
  const properties = {
    OCGs: [group],
    D: context.obj({ ...all, ...("OFF" in all && { OFF: [group] }) }),
  };
  document.catalog.set(PDFName.of("OCProperties"), context.obj(properties));
  const member = context.obj({ Type: "OCMD", OCGs: [group], ...condition });
  document
    .addPage()
    .node.set(PDFName.of("Resources"), context.obj({ Properties: { MC0: member } }));
  return document.save();
}

test("a file with visible layers is accepted, and the layers are removed", async () => {
  const usage = { View: { ViewState: "ON" }, Print: { PrintState: "ON" } };
  const { pdf } = await readPdf(await pdfWithLayer({ Usage: usage }, {}, { P: "AnyOn" }));
  const read = await PDFDocument.load(pdf);
  expect(read.catalog.has(PDFName.of("OCProperties"))).toBe(false);
});

async function protectedPdf(userPassword: string): Promise<Uint8Array> {
  const document = await PDFDocument.create();
  const font = await document.embedFont(StandardFonts.Helvetica);
  document.addPage().drawText("Secret", { font });
  document.encrypt({ userPassword, ownerPassword: "5678" });
  return document.save({ useObjectStreams: false });
}
const whole = await pdfWith([{}]);

test.each([
  ["no PDF", Buffer.from("PK\u0003\u0004 a Word document"), "This is no PDF"],
  ["half of one", whole.subarray(0, whole.length / 2), "damaged"],
  ["one with a password", await protectedPdf("1234"), "protected with a password"],
  ["one that opens, but may not be changed", await protectedPdf(""), "protected against changes"],
  ["one that hides a layer", await pdfWithLayer({}, { OFF: true }), "hides a layer"],
  ["one that shows none at first", await pdfWithLayer({}, { BaseState: "OFF" }), "hides a layer"],
  [
    "one that prints another text",
    await pdfWithLayer({ Usage: { Print: { PrintState: "OFF" } } }),
    "hides a layer",
  ],
  [
    "one that shows a text instead of a layer",
    await pdfWithLayer({}, {}, { P: "AllOff" }),
    "hides",
  ],
  ["a book", await pdfWith(Array(501).fill({})), "501 pages"],
])("%s is refused with a message", async (_, content, words) => {
  await expect(readPdf(content)).rejects.toThrow(words);
});
