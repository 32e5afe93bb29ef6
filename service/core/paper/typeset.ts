/** Turns documents into PDFs. Runs in a worker process: `service.workers.run(account, "paper.set", paper)`. */
import { readdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { NodeCompiler, type NodeTypstDocument } from "@myriaddreamin/typst-ts-node-compiler";
import type { Paper } from "../../../domain/paper.ts";

const TEMPLATE = readFileSync(join(import.meta.dirname, "paper.typ"), "utf8");
const SHARED = readFileSync(join(import.meta.dirname, "shared.typ"), "utf8");
const folderOf = (name: string) => dirname(fileURLToPath(import.meta.resolve(name)));
const FONT_FOLDER = folderOf("@expo-google-fonts/hanken-grotesk");
const WEIGHTS = ["400Regular", "500Medium", "600SemiBold", "700Bold"].map((name) =>
  join(FONT_FOLDER, name),
);
const HANDWRITING = join(folderOf("@expo-google-fonts/caveat"), "500Medium");

/** The program's own fonts. Missing letters come from the fonts of the computer. */
const fonts = [...WEIGHTS, HANDWRITING].flatMap((folder) =>
  readdirSync(folder)
    .filter((name) => name.endsWith(".ttf"))
    .map((name) => readFileSync(join(folder, name))),
);
const compiler = NodeCompiler.create({ fontArgs: [{ fontBlobs: fonts }] });

export function setPaper(paper: Paper): Uint8Array {
  const { logo, ...shop } = paper.shop;
  return typeset(TEMPLATE, {
    ...paper,
    mark: paper.mark ?? null,
    shop: { ...shop, ...(logo && { logo: [...logo] }) },
  });
}

/** The template reads the data as JSON from `sys.inputs.data`, and may use the functions of `shared.typ`. */
export function typeset(template: string, data: object): Uint8Array {
  const made = compiler.compile({
    mainFileContent: SHARED + template,
    inputs: { data: JSON.stringify(data, fixUnicode) },
  });
  if (!made.result) {
    const [fault] = made.takeError()?.shortDiagnostics ?? [];
    throw new Error(`The paper could not be set: ${JSON.stringify(fault)}`);
  }
  try {
    return toPdf(made.result);
  } finally {
    compiler.evictCache(10);
  }
}

/** Replaces broken Unicode characters, which anybody can enter in a form. Otherwise the PDF could never be made. */
const fixUnicode = (_: string, value: unknown): unknown =>
  typeof value === "string" ? value.toWellFormed() : value;

/** The standard for accessible PDFs fails if no font has one of the letters. Then a normal PDF is made. */
function toPdf(document: NodeTypstDocument): Uint8Array {
  try {
    return compiler.pdf(document, { pdfStandard: "ua-1" });
  } catch {
    return compiler.pdf(document);
  }
}
