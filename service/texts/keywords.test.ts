/*
 * Runs whole messages in French and British English through keywordIn and compares the wish it
 * returns; the undefined rows guard texts that merely resemble a refusal, so a pattern made too
 * wide fails here.
 */
import { expect, test } from "vitest";
import { keywordIn } from "./keywords.ts";

// "Plus de SMS" turns into "unsubscribe" and "svp" is dropped, which leaves a STOP. "Aujourd'hui"
// isn't dropped, so that row gives undefined.
test.each([
  ["ARRET", "stop"],
  ["Arrêt svp", "stop"],
  ["Arrêtez de m'envoyer des textos s'il vous plaît", "stop"],
  ["Bonjour, désabonnez-moi. Merci", "stop"],
  ["STOP SMS", "stop"],
  ["Ne m'envoyez plus de SMS", "stop"],
  ["Merci de ne plus m'envoyer de messages", "stop"],
  ["Bonjour, je ne veux plus recevoir vos SMS. Merci", "stop"],
  ["Plus de SMS svp", "stop"],
  ["N'envoyez plus de SMS", "stop"],
  ["Désinscription", "stop"],
  ["Retirez-moi de votre liste", "stop"],
  ["Ne me contactez plus par SMS, appelez-moi", undefined],
  ["Plus de SMS aujourd'hui svp", undefined],
  ["Ne m'envoyez pas de SMS", undefined],
  ["Je ne veux plus de thé vert", undefined],
  ["Merci", undefined],
  ["Arrêtez-vous chez nous demain?", undefined],
  ["Je suis à l'arrêt de bus", undefined],
])("French speakers end texts in their language: %s", (text, wish) => {
  expect(keywordIn(text)).toBe(wish);
});

// "Cancel x" gives undefined because "cancel" only counts as the whole text.
test.each([
  ["No more texts please x", "stop"],
  ["Stop texting me ta", "stop"],
  ["STOP xx", "stop"],
  ["Don't text me anymore, cheers", "stop"],
  ["Cancel x", undefined],
  ["No more texts today x", undefined],
])("Britons add a kiss or “ta” when they end texts: %s", (text, wish) => {
  expect(keywordIn(text)).toBe(wish);
});
