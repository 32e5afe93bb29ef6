import { expect, test } from "vitest";
import { mailSink } from "../core/mail/testing.ts";
import { backupOf, password, restore } from "../data/testing.ts";
import { signingAccount } from "./testing.ts";

test("after a restore, signers get no automatic reminder, because they may have signed since the backup", async () => {
  const { url, mails } = await mailSink();
  const shop = await signingAccount({
    env: { HALVERY_SMTP_URL: url },
    publicUrl: () => "https://sign.shop.test",
  });
  const { id } = await shop.send({ title: "Lease" });
  const data = await backupOf(shop);
  await shop.halvery.passDays(1);
  const [path] = await shop.links(id);
  const signed = await shop.guest(`${path}/sign`, { answers: { "sign-client": "Ada Tessier" } });
  expect(signed.status).toBe(200);
  // Sends the signed copy.
  await shop.halvery.passDays(1);
  const before = (await mails()).length;
  await restore(shop, { data, mode: "replace", password });
  await shop.halvery.passDays(10);
  expect((await mails()).slice(before)).toEqual([]);
});
