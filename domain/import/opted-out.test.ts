import { expect, test } from "vitest";
import { optedOutChannels } from "./opted-out.ts";
import { guessImportTarget, resolveColumnMap } from "./targets.ts";

const read = (header: string, cell: string) => {
  const [key] = resolveColumnMap([header], { 0: "Opted out" });
  return optedOutChannels(cell, key?.split("\n")[1]);
};

test.each([
  ["Accepts Email Marketing", "yes", "no"],
  ["Email Subscription Status", "subscribed", "unsubscribed"],
  ["Email Marketing Consent", "SUBSCRIBED", "NEVER_SUBSCRIBED"],
  ["Marketing consent", "Yes", "No"],
  ["Marketing consent", "not specified", "No, thanks"],
  ["Newsletter", "weekly", "nein"],
  ["E-Mail-Werbung (ja/nein)", "1", "0"],
  ["Abonné à la newsletter", "Oui", "Non"],
  ["UNSUB_TIME", "0000-00-00 00:00:00", "2026-05-01 10:00:00"],
  ["Unsubscribed", "FALSE", "TRUE"],
  ["Opted out of email: Marketing Information", "false", "true"],
  ["Confirmed Opt-Out Date", "", "2026-05-01"],
  ["Nyhetsbrev", "Ja", "Nei"],
  ["Hírlevél", "igen", "nem"],
  ["News.", "1", "0"],
  ["Suscripción al boletín", "Sí", "No"],
  ["Ønsker nyhetsbrev", "Ja", "Nei"],
  ["Zgoda marketingowa", "TAK", "NIE"],
  ["IsExcludedFromCampaigns", "false", "true"],
  ["No marketing", "no", "yes"],
  ["Lettre d'information", "1", "0"],
  ["Boletín de noticias", "1", "0"],
  ["unsubscribed_at", "NULL", "2026-05-01 10:00:00"],
  ["GDPR consent", "given", "withdrawn"],
  ["Refus newsletter", "Non", "Oui"],
  ["Accord newsletter (O/N)", "O", "N"],
  ["Pas de mailing", "0", "1"],
  ["Désinscrit newsletter", "Non", "Oui"],
  ["Date désabonnement", "", "12/11/2026"],
  ["Newsletter", "NAI", "όχι"],
  ["Nieuwsbrief", "WAAR", "ONWAAR"],
])("under %j, %j allows newsletters, and %j refuses them", (header, wanted, refused) => {
  expect(guessImportTarget(header)).toBe("Opted out");
  expect([read(header, wanted), read(header, refused)]).toEqual([[], ["email"]]);
});

test.each([
  "Accepts SMS Marketing",
  "Newsletter opens",
  "Marketing source",
  "Subscription",
  "UNSUB_REASON",
  "Lien de désabonnement",
])("the column %j isn't proposed, because it doesn't say who refuses newsletters", (header) =>
  expect(guessImportTarget(header)).toBe("Skip column"),
);

test("consent to texts counts for texts if the user chooses its column", () => {
  expect([read("Accepts SMS Marketing", "yes"), read("Accepts SMS Marketing", "no")]).toEqual([
    [],
    ["sms"],
  ]);
});

test("a column that is only called “SMS” says who wants texts", () => {
  expect(["Oui", "Non", "unsubscribed"].map((cell) => read("SMS", cell))).toEqual([
    [],
    ["sms"],
    ["sms"],
  ]);
});

test("under other headers that end with “status”, only refusals count", () => {
  const under = (header: string, ...cells: string[]) => cells.map((cell) => read(header, cell));
  expect(under("Global Status", "Subscribed", "Unconfirmed", "Unsubscribed")).toEqual([
    [],
    [],
    ["email"],
  ]);
  expect(under("Statut global", "Abonné", "Désabonné")).toEqual([[], ["email"]]);
  expect(under("SMS status", "nonSubscribed", "unsubscribed")).toEqual([[], ["sms"]]);
  expect(under("SMS subscriber status", "Never subscribed", "Unsubscribed")).toEqual([[], ["sms"]]);
  expect(under("Email opt-out status", "", "since 2026")).toEqual([[], ["email"]]);
});
