import { expect, test } from "vitest";
import type { RecipientPage } from "../../../domain/api/campaigns/recipients.ts";
import { act } from "../../actions.ts";
import type { Actor } from "../../core/store/account.ts";
import { actingAs } from "../../core/store/acting.ts";
import { campaignAccount } from "../testing.ts";

const FORM: Actor = { kind: "guest", id: "f", name: "Newsletter" };

test("a limit applies to strangers who join an ongoing campaign by a form, but not to earlier contacts or customers", async () => {
  const shop = await campaignAccount();
  const { call, account, pass, resend } = shop;
  const joins = (name: string, by?: Actor) =>
    account.write((tx) =>
      act(actingAs(tx, by), "contact.create", { first_name: name, email: `${name}@x.example` }),
    );
  joins("before", FORM);
  const id = await shop.campaign({ enrolment_mode: "ongoing" });
  await call("POST", `/campaigns/${id}/send-now`);
  await pass(4);
  account.write((tx) => {
    const today = tx.now.slice(0, 10);
    tx.run("INSERT INTO sending_counts VALUES ('stranger campaign email', ?, 999)", today);
  });
  for (const name of ["first", "second"]) {
    joins(name, FORM);
    await pass(6, 60_000);
  }
  joins("customer");
  await pass(10, 60_000);
  const got = resend.mails.map(({ to }) => to[0]?.split("@")[0]);
  expect(got.sort()).toEqual(["before", "customer", "first"]);
  const path = `/campaigns/${id}/recipients?status=failed`;
  expect((await call<RecipientPage>("GET", path)).body.recipients).toMatchObject([
    { failure_reason: expect.stringContaining("Left out") },
  ]);
});
