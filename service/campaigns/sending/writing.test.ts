import { expect, test } from "vitest";
import { createContact } from "../../contacts/contacts.ts";
import { campaignAccount, letter } from "../testing.ts";

test("links with filled-in fields lead to the same place in both parts of a mail", async () => {
  const shop = await campaignAccount();
  shop.account.write((tx) => createContact(tx, { first_name: "Mary Ann", email: "m@x.example" }));
  const html = `<p><a href="https://shop.example/?for={{first_name}}&x=1">Your page</a></p>`;
  await shop.sending({ content: letter("Hi", html) });
  await shop.pass(3);
  const [mail] = shop.resend.mails;
  expect(mail?.html).toContain('href="https://shop.example/?for=Mary%20Ann&amp;x=1"');
  expect(mail?.text).toContain("Your page (https://shop.example/?for=Mary%20Ann&x=1)");
});
