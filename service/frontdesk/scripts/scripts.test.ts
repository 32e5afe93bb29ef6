import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import type { IlvyPlaybook, ScheduledCall, SetupDraft } from "../../../domain/api/frontdesk.ts";
import { MINUTE_MS } from "../../../domain/durations.ts";
import { ADA } from "../../phone/testing.ts";
import { lockBriefly, testService } from "../../testing.ts";
import { deskShop } from "../testing.ts";

test("a planned call follows its script at its time, and none is made long after", async () => {
  const { client, service, twilio, elevenLabs, pass } = await deskShop();
  const made = await client.call("POST", "/contacts", { first_name: "Ada", phone: ADA });
  const contact_id = (made.body.contact as { id: string }).id;
  const script = { key: "ready", name: "Ready", call_goal: "Say that the bicycle is ready." };
  await client.call("POST", "/playbooks", script);
  const plan = (minutes: number) =>
    client.call("POST", "/scheduled-calls", {
      contact_id,
      playbook_key: "ready",
      scheduled_at: new Date(service.service.now().getTime() + minutes * MINUTE_MS).toISOString(),
    });
  await plan(10);
  await pass(9 * MINUTE_MS);
  expect(twilio.calls.legs).toEqual([]);
  await pass(2 * MINUTE_MS);
  const url = new URL(twilio.calls.legs[0]?.url ?? "");
  expect(url.searchParams.get("task")).toContain("“ready”");
  const [agent] = [...elevenLabs.agents.values()];
  expect(agent?.conversation_config.agent.prompt.prompt).toContain("the bicycle is ready");

  await plan(10);
  await pass(60 * MINUTE_MS);
  const { scheduled } = (
    await client.call<{ scheduled: ScheduledCall[] }>("GET", "/scheduled-calls")
  ).body;
  expect(scheduled.map(({ status }) => status)).toEqual(["placed", "failed"]);
  expect(twilio.calls.legs).toHaveLength(1);
});

test("a language model helps to write a script", async () => {
  const replies = [
    { reply: "What for?", playbook: {} },
    { reply: "Done.", playbook: { key: "hello", name: "Hello", call_goal: "Say hello" } },
  ];
  const asked: string[] = [];
  const server = createServer(async (request, response) => {
    asked.push(Buffer.concat(await request.toArray()).toString());
    // Each answer costs money, so an import that begins meanwhile must not cause another question.
    lockBriefly(account);
    const message = { content: JSON.stringify(replies.shift()) };
    response.end(JSON.stringify({ choices: [{ message }] }));
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  await new Promise((there) => server.once("listening", there));
  const LANGUAGE_MODEL_URL = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;
  const service = testService({ env: { LANGUAGE_MODEL_URL, LANGUAGE_MODEL_KEY: "k" } });
  const { call, account } = await service.signUp();
  const chat = async (user_message: string, draft_id?: string) =>
    (await call<{ draft: SetupDraft }>("POST", "/ilvy-setup/chat", { user_message, draft_id })).body
      .draft;
  const { id } = await chat("A script, please");
  const draft = await chat("To say hello", id);
  expect(draft.messages.map(({ text }) => text)).toContain("What for?");
  expect(asked).toEqual([expect.anything(), expect.stringContaining("What for?")]);
  const path = `/ilvy-setup/drafts/${id}/commit`;
  const { playbook } = (await call<{ playbook: IlvyPlaybook }>("POST", path, {})).body;
  expect(playbook).toMatchObject({ key: "hello", call_goal: "Say hello", enabled: true });
});
