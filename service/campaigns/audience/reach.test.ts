import { expect, test } from "vitest";
import type { AudienceFilter, AudienceRule } from "../../../domain/api/campaigns/audience.ts";
import { createContact } from "../../contacts/contacts.ts";
import { insert } from "../../core/store/account.ts";
import { suppress } from "../../email/suppressions.ts";
import { seedExamples } from "../../onboarding/example-data.ts";
import { findOrCreateTag, linkTag } from "../../tags/tags.ts";
import { testService } from "../../testing.ts";
import { optOut } from "../../texts/opt-outs.ts";
import { previewAudience } from "./reach.ts";

test("an audience has the contacts that match its rules, without those who can't be reached or have opted out", async () => {
  const { account } = await testService().signUp();
  const ids = account.write((tx) => {
    const won = insert(tx, "contact_statuses", { name: "Won" });
    const add = (first_name: string, email: string | null, phone: string | null, tag?: string) => {
      const { id } = createContact(tx, { first_name, email, phone });
      if (tag) linkTag(tx, "contacts", [id], findOrCreateTag(tx, tag).id, "applied");
      return id;
    };
    const ada = add("Ada", "ada@x.example", "+1 416 555 0101", "VIP");
    add("Ada again", "ADA@x.example", "416-555-0101");
    const ben = add("Ben", "ben@x.example", null, "vip");
    const cleo = add("Cleo", null, "+1 416 555 0102", "Lead");
    add("Dan", "dan@x.example", "+1 416 555 0103", "Lead");
    add("Eve", null, "extension 12345678");
    tx.run("UPDATE contacts SET status_id = ? WHERE id IN (?, ?)", won, ada, cleo);
    suppress(tx, "Dan@x.example", "unsubscribed");
    optOut(tx, ["+14165550103"], "stop_keyword");
    return { won, ada, ben, cleo };
  });
  const reach = async (filter: AudienceFilter) => [
    (await previewAudience(account, filter, "email")).count,
    (await previewAudience(account, filter, "sms")).count,
  ];
  const tag = (value: string) => ({ type: "tag", value }) as const;
  const inWon: AudienceRule = { type: "status", value: [ids.won] };
  expect(await reach({ all: [{ type: "all_contacts" }] })).toEqual([2, 2]);
  expect(await reach({})).toEqual([0, 0]);
  expect(await reach({ all: [], include_contacts: [ids.ben, "gone"] })).toEqual([1, 0]);
  expect(await reach({ any: [tag("vip"), tag("lead")] })).toEqual([2, 2]);
  expect(await reach({ all: [inWon], any: [tag("VIP")] })).toEqual([1, 1]);
  expect(await reach({ all: [inWon, tag("VIP")], include_contacts: [ids.cleo] })).toEqual([1, 2]);
  expect(await reach({ all: [{ type: "tag", op: "has_not", value: "VIP" }] })).toEqual([1, 2]);
  const { sample } = await previewAudience(account, { any: [tag("VIP")] }, "email");
  expect(sample.map(({ first_name }) => first_name)).toEqual(["Ada", "Ben"]);
});

test("example people get nothing until the user edits them", async () => {
  const halvery = testService();
  const { account, call } = await halvery.signUp();
  account.write(seedExamples);
  const reach = () =>
    Promise.all(
      (["email", "sms"] as const).map(
        async (channel) =>
          (await previewAudience(account, { all: [{ type: "all_contacts" }] }, channel)).count,
      ),
    );
  expect(await reach()).toEqual([0, 0]);
  const elena = account.get<{ id: string }>("SELECT id FROM contacts WHERE first_name = 'Elena'");
  halvery.setTime(1_000);
  await call("PATCH", `/contacts/${elena?.id}`, { email: "elena@real.test" });
  expect(await reach()).toEqual([1, 1]);
});
