/**
 * Layers let one file show one text on the screen and print another. What is signed has none: either all of them are shown
 * everywhere, and they are no layers any more, or the file isn't taken. Pictures that are for printers alone go.
 */
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  PDFRef,
  PDFStream,
  PDFString,
} from "@cantoo/pdf-lib";

const name = PDFName.of;
/** Where a layer is shown or not by itself, whatever the file says of all. */
const PLACES = ["View", "Print", "Export"];
/** Where it depends on who reads, and how closely. */
const READERS = ["Zoom", "User", "Language"];

const FOR_PRINTERS = ["Alternates", "OPI", "Subtype2"].map(name);

/** Answers whether all of them were shown. */
export function mergeLayers(document: PDFDocument): boolean {
  const all = document.catalog.lookup(name("OCProperties"));
  if (all instanceof PDFDict && hidesSome(all)) return false;
  // Programs differ in what they take for a layer, so it goes by what could hide one.
  for (const [, object] of document.context.enumerateIndirectObjects()) {
    if (!eachDict(object, isShown)) return false;
  }
  document.catalog.delete(name("OCProperties"));
  return true;
}

function hidesSome(all: PDFDict): boolean {
  const usual = all.lookup(name("D"));
  if (!(usual instanceof PDFDict)) return false;
  const listed = (of: PDFDict, key: string) => {
    const list = of.lookup(name(key));
    return list instanceof PDFArray ? list.asArray() : [];
  };
  const shown = new Set(listed(usual, "ON"));
  const isOff = wordAt(usual, "BaseState") === "OFF";
  return (
    listed(usual, "OFF").length > 0 || (isOff && listed(all, "OCGs").some((one) => !shown.has(one)))
  );
}

function isShown(dict: PDFDict): boolean {
  for (const key of FOR_PRINTERS) dict.delete(key);
  if (wordAt(dict, "Subtype") === "PS") dict.delete(name("Subtype"));
  const usage = dict.lookup(name("Usage"));
  if (usage instanceof PDFDict) {
    if (READERS.some((one) => usage.has(name(one)))) return false;
    for (const place of PLACES) {
      const state = usage.lookup(name(place));
      if (state instanceof PDFDict && wordAt(state, `${place}State`) === "OFF") return false;
    }
  }
  // It is shown only while others aren't.
  const isCondition = dict.has(name("OCGs")) && !dict.has(name("D"));
  return !isCondition || !(dict.has(name("VE")) || /Off$/.test(wordAt(dict, "P")));
}

function wordAt(dict: PDFDict, key: string): string {
  const word = dict.lookup(name(key));
  return word instanceof PDFName || word instanceof PDFString ? word.decodeText() : "";
}

/** Also those within others, but for what has a number of its own. */
function eachDict(object: PDFObject, isFine: (dict: PDFDict) => boolean): boolean {
  if (object instanceof PDFRef) return true;
  if (object instanceof PDFStream) return eachDict(object.dict, isFine);
  if (object instanceof PDFArray) return object.asArray().every((one) => eachDict(one, isFine));
  if (!(object instanceof PDFDict)) return true;
  return isFine(object) && object.values().every((one) => eachDict(one, isFine));
}
