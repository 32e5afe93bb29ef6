/**
 * With layers, a file can show one text on the screen and print another. So files with hidden layers are refused, and
 * visible layers become normal content. Pictures that only printers use are removed.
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
/** Each layer can be hidden for these uses. */
const USAGES = ["View", "Print", "Export"];
/** Conditions that depend on the reader or the zoom. */
const READER_CONDITIONS = ["Zoom", "User", "Language"];

const FOR_PRINTERS = ["Alternates", "OPI", "Subtype2"].map(name);

/** Returns false if a layer is hidden anywhere. */
export function mergeLayers(document: PDFDocument): boolean {
  const all = document.catalog.lookup(name("OCProperties"));
  if (all instanceof PDFDict && hasHiddenLayer(all)) return false;
  // Programs differ in what they treat as a layer, so every object that could hide one is checked.
  for (const [, object] of document.context.enumerateIndirectObjects()) {
    if (!everyDict(object, isAlwaysShown)) return false;
  }
  document.catalog.delete(name("OCProperties"));
  return true;
}

function hasHiddenLayer(all: PDFDict): boolean {
  const defaults = all.lookup(name("D"));
  if (!(defaults instanceof PDFDict)) return false;
  const listed = (of: PDFDict, key: string) => {
    const list = of.lookup(name(key));
    return list instanceof PDFArray ? list.asArray() : [];
  };
  const shownLayers = new Set(listed(defaults, "ON"));
  const isOff = wordAt(defaults, "BaseState") === "OFF";
  return (
    listed(defaults, "OFF").length > 0 ||
    (isOff && listed(all, "OCGs").some((layer) => !shownLayers.has(layer)))
  );
}

function isAlwaysShown(dict: PDFDict): boolean {
  for (const key of FOR_PRINTERS) dict.delete(key);
  if (wordAt(dict, "Subtype") === "PS") dict.delete(name("Subtype"));
  const usage = dict.lookup(name("Usage"));
  if (usage instanceof PDFDict) {
    if (READER_CONDITIONS.some((condition) => usage.has(name(condition)))) return false;
    for (const usageName of USAGES) {
      const state = usage.lookup(name(usageName));
      if (state instanceof PDFDict && wordAt(state, `${usageName}State`) === "OFF") return false;
    }
  }
  // A condition that may show the layer only while others are hidden.
  const isCondition = dict.has(name("OCGs")) && !dict.has(name("D"));
  return !isCondition || !(dict.has(name("VE")) || /Off$/.test(wordAt(dict, "P")));
}

function wordAt(dict: PDFDict, key: string): string {
  const word = dict.lookup(name(key));
  return word instanceof PDFName || word instanceof PDFString ? word.decodeText() : "";
}

/** Checks nested objects, too. References are skipped, because the caller visits all indirect objects. */
function everyDict(object: PDFObject, isFine: (dict: PDFDict) => boolean): boolean {
  if (object instanceof PDFRef) return true;
  if (object instanceof PDFStream) return everyDict(object.dict, isFine);
  if (object instanceof PDFArray)
    return object.asArray().every((value) => everyDict(value, isFine));
  if (!(object instanceof PDFDict)) return true;
  return isFine(object) && object.values().every((value) => everyDict(value, isFine));
}
