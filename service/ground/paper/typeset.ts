/** Sets papers as PDF. It runs in a worker process: `service.workers.run(account, "paper.set", paper)`. */
import { readdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { NodeCompiler, type NodeTypstDocument } from "@myriaddreamin/typst-ts-node-compiler";
import type { Paper } from "../../../domain/paper.ts";

const TEMPLATE = readFileSync(join(import.meta.dirname, "paper.typ"), "utf8");
const folderOf = (name: string) => dirname(import.meta.resolve(name).slice("file://".length));
const FACE = folderOf("@expo-google-fonts/hanken-grotesk");
const WEIGHTS = ["400Regular", "500Medium", "600SemiBold", "700Bold"].map((name) =>
  join(FACE, name),
);
const HANDWRITING = join(folderOf("@expo-google-fonts/caveat"), "500Medium");

/** The program's own faces; what they lack comes from the computer's fonts. */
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

/** The template finds the data as JSON in `sys.inputs.data`. */
export function typeset(template: string, data: object): Uint8Array {
  const made = compiler.compile({
    mainFileContent: template,
    inputs: { data: JSON.stringify(data, wholeLetters) },
  });
  if (!made.result) {
    const [fault] = made.takeError()?.shortDiagnostics ?? [];
    throw new Error(`The paper could not be set: ${JSON.stringify(fault)}`);
  }
  try {
    return asPdf(made.result);
  } finally {
    compiler.evictCache(10);
  }
}

/** Half a letter, which anybody can type into a form or a signature, would keep the paper from ever being set. */
const wholeLetters = (_: string, value: unknown): unknown =>
  typeof value === "string" ? value.toWellFormed() : value;

/** The standard for accessible papers allows no letter that no font of this computer has. */
function asPdf(document: NodeTypstDocument): Uint8Array {
  try {
    return compiler.pdf(document, { pdfStandard: "ua-1" });
  } catch {
    return compiler.pdf(document);
  }
}
