import { expect, test } from "vitest";
import { createContact } from "../contacts/contacts.ts";
import { insert } from "../core/store/account.ts";
import { testService } from "../testing.ts";
import { hasWrittenSince } from "./answers.ts";

const letter = (...headers: string[]) => ({
  kind: "email",
  raw: ["From: home@far.test", "To: maya@shop.test", ...headers, "", "Hi"].join("\r\n"),
  to: "maya@shop.test",
});
const text = { kind: "text", from: "+14165550111", to: "+14165550100", body: "Yes" };

test.each([
  ["a letter about something else", true, letter("Subject: Your hours")],
  ["an automatic letter", false, letter("Subject: Re: Hi", "Auto-Submitted: auto-replied")],
  ["a text", true, text],
])(
  "of two contacts with one address and number, %s answers for both: %s",
  async (_, counts, sent) => {
    const { call, signUp, setTime } = testService({ env: { HALVERY_TEST: "1" } });
    const { account } = await signUp("maya@shop.test");
    const shared = { email: "Home@far.test", phone: "(416) 555-0111" };
    const younger = account.write((tx) => {
      insert(tx, "email_accounts", { email_address: "maya@shop.test" });
      createContact(tx, { first_name: "Ada", ...shared });
      return createContact(tx, { first_name: "Ben", ...shared }).id;
    });
    const since = account.now().toISOString();
    setTime(60_000);
    const { body } = await call("POST", "/test/inbound", { account: "maya@shop.test", ...sent });
    expect(body).toMatchObject({ inserted: 1 });
    expect(hasWrittenSince(account, younger, since)).toBe(counts);
    expect(hasWrittenSince(account, younger, account.now().toISOString())).toBe(false);
  },
);
