import { expect, test } from "vitest";
import { keywordIn } from "./keywords.ts";

test.each([
  ["ARRET", "stop"],
  ["Arrêt svp", "stop"],
  ["Arrêtez de m'envoyer des textos s'il vous plaît", "stop"],
  ["Bonjour, désabonnez-moi. Merci", "stop"],
  ["Merci", undefined],
  ["Arrêtez-vous chez nous demain?", undefined],
  ["Je suis à l'arrêt de bus", undefined],
])("French speakers end texts in their language: %s", (text, wish) => {
  expect(keywordIn(text)).toBe(wish);
});
