import { expect, test } from "vitest";
import { signedUpPage } from "../../main/app/testing.ts";
import { dropFile } from "../testing/browser.ts";

const LIST = `Name;E-mail;Phone;Firma;Tag;Notes
Ada Reyes;ada@example.com;(415) 555-0132;Northside Dental;vip;
Ada Reyes-Berg;a.reyes@example.com;+1 415 555 0132;Cedar Lane;;
Ben Strand;ben@example.com;;;;Wants oak
;;;;;
`;

test("a spreadsheet dropped on the window becomes contacts that are found, and merged", async () => {
  const page = await signedUpPage();
  const press = (name: string | RegExp) => page.getByRole("button", { name }).click();

  const importList = async () => {
    await dropFile(page, "people.csv", LIST);
    await page.getByLabel("Field for Firma").selectOption("Company");
    await press("Review");
    await page.getByText("3 new contacts · 0 existing updated").waitFor();
    await page.getByText("1 empty row skipped · 2 new companies").waitFor();
    await press("Import 3 contacts");
    await page.getByText("Import complete.").waitFor();
  };
  // If undoing left anything behind, the second import would show other numbers.
  await importList();
  await press("Undo");
  await press("Undo import");
  await page.getByText("Import undone.").waitFor();
  await importList();
  await press("Done");
  await page.getByLabel("Search contacts").fill("reyes ada");
  await page.getByText("Ben Strand").waitFor({ state: "detached" });
  await page.getByText("Ada Reyes-Berg").waitFor();

  await press("Duplicates");
  await press("Merge 2 into one");
  await press("Merge");
  await page.getByText("No duplicates.").waitFor();
  await page.getByLabel("Back").getByText("Contacts").click();
  await page.getByLabel("Search contacts").fill("");
  await page.getByText("Ben Strand").waitFor();
  expect(await page.getByText("Ada Reyes-Berg").count()).toBe(0);
  const [ada] = await page.evaluate<{ id: string; tags: object[] }[]>(
    'api.contacts.list({ query: "ada" })',
  );
  expect(ada?.tags).toHaveLength(2);
  await page.getByText("Ben Strand").click();
  await page.getByText("Wants oak").waitFor();
});
