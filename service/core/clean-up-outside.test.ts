import { existsSync } from "node:fs";
import { expect, test } from "vitest";
import { HOUR_MS } from "../../domain/durations.ts";
import { deskShop } from "../frontdesk/testing.ts";
import { OWN } from "../phone/testing.ts";

const closing = { password: "correct horse", confirm: "DELETE" };

test("the receptionist of a deleted account is removed as soon as the provider can be reached, and nothing else is kept", async () => {
  const { service, client, twilio, elevenLabs, pass } = await deskShop();
  const { account } = client;
  await client.call("POST", "/contacts", { first_name: "Ada" });
  twilio.state = elevenLabs.state = "away";
  const { status, body } = await client.call<{ left: string }>(
    "POST",
    "/me/delete-account",
    closing,
  );
  expect(status).toBe(200);
  expect(body.left).toContain("tries again for a month");
  expect(body.left).toContain("At ElevenLabs, delete the agent “Ilvy");
  expect(body.left).toContain("In the Twilio Console, delete the service");
  expect((await client.call("GET", "/me")).status).toBe(401);
  expect(existsSync(account.path)).toBe(false);
  expect(elevenLabs.agents.size).toBe(1);

  elevenLabs.state = "there";
  await pass(HOUR_MS);
  expect(elevenLabs.agents.size).toBe(0);
  expect(existsSync(account.path)).toBe(false);
  service.restart();
  twilio.state = "there";
  await pass(HOUR_MS);
  expect(twilio.numbers.get(OWN)?.voice_url).not.toContain("halvery");
  expect(service.service.directory.all("SELECT * FROM leaving_accounts")).toEqual([]);
});

test("the provider's login is deleted after a month", async () => {
  const { service, client, elevenLabs, pass } = await deskShop();
  elevenLabs.state = "away";
  await client.call("POST", "/me/delete-account", closing);
  const kept = () => service.service.directory.all("SELECT * FROM leaving_accounts").length;
  await pass(29 * 24 * HOUR_MS);
  expect(kept()).toBe(1);
  await pass(24 * HOUR_MS);
  expect(kept()).toBe(0);
});
