import { expect, test } from "vitest";
import { createContact } from "../../contacts/contacts.ts";
import { testService } from "../../testing.ts";
import { foldAgain } from "./folded.ts";

test("searches find texts that an earlier version has folded differently", async () => {
  const { account } = await testService().signUp();
  const texts = account.write((tx) => {
    createContact(tx, { first_name: "Łukasz", last_name: "O’Neil", city: "Łódź" });
    tx.run("UPDATE contacts SET searchable_text = 'łukasz o’neil', searchable_details = 'łodz'");
    foldAgain(tx);
    return tx.get("SELECT searchable_text, searchable_details FROM contacts");
  });
  expect(texts).toEqual({ searchable_text: "lukasz oneil", searchable_details: "lodz" });
});
