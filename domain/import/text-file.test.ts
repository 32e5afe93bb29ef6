import { expect, test } from "vitest";
import { decodeTextFile } from "./text-file.ts";

/** Encodes the text in the code page. */
function written(page: string, text: string): Uint8Array {
  const decoder = new TextDecoder(page);
  const bytes = Array.from({ length: 256 }, (_, byte) => decoder.decode(new Uint8Array([byte])));
  return new Uint8Array([...text].map((letter) => bytes.indexOf(letter)));
}

test.each([
  ["windows-1252", "en-US", "Name;Ort\nMüller;Köln\nJörg Groß;5 €"],
  ["windows-1252", "cs-CZ", "Name;Ort\nMüller;Köln\nO’Brien;Zoë"],
  ["windows-1252", "en-US", "Nimi\nÄänekoski;Hämäläinen\nDeVries;MONTRÉAL"],
  ["macintosh", "en-US", "Name;Email\nMüller;müller@example.com"],
  ["macintosh", "de-DE", "Name;Ort\nJörg;Köln"],
  ["macintosh", "cs-CZ", "Name;Ort\nJörg;Köln"],
  ["macintosh", "sv-SE", "Namn;Ort\nHåkan;Malmö"],
  ["macintosh", "es-ES", "Nombre;Ciudad\nJosé Muñoz;Málaga"],
  ["macintosh", "en-US", "Name\nAna García"],
  ["macintosh", "en-US", "Name\nNoël Núñez"],
  ["macintosh", "fr-FR", "Nom;Ville\nFrançoise Lefèvre;Orléans"],
  ["windows-1252", "en-US", "Name;Notes\nO’Brien;Don’t call—write…"],
  ["windows-1250", "en-US", "Jméno\nMiloš Beneš"],
  ["windows-1250", "en-US", "Imię;Miasto\nŁukasz Żółć;Łódź"],
  ["windows-1250", "cs-CZ", "Jméno\nJiří Dvořák;Plzeň"],
  ["windows-1251", "en-US", "Имя;Email\nИван Петров;i@p.test"],
  ["windows-1251", "ar", "Имя;Email\nИван Петров;i@p.test"],
  ["windows-1256", "en-US", "الاسم;الهاتف\nمحمد علي;0501234567"],
  ["windows-874", "en-US", "ชื่อ;เมือง\nสมชาย ใจดี;กรุงเทพ"],
  ["windows-1254", "tr", "Ad;Şehir\nAyşe Yıldız;İstanbul"],
])("text in %s is read correctly on a computer in %s", (page, language, text) => {
  expect(decodeTextFile(written(page, text), language)).toBe(text);
});

test("UTF-16 is recognised by its byte order mark, and Excel's line about the separator is removed", () => {
  const text = Buffer.from("\ufeffsep=;\r\nName;Zoë", "utf16le");
  expect(decodeTextFile(text)).toBe("Name;Zoë");
  expect(() => decodeTextFile(new Uint8Array([65, 0, 66]))).toThrow("not text");
});
