/** A shop whose first number the receptionist answers, with its accounts at Twilio and ElevenLabs. */
import type { AiCall, FrontdeskBriefReply } from "../../domain/api/frontdesk.ts";
import { ELEVENLABS_KEY, fakeElevenLabs } from "../core/providers/elevenlabs-testing.ts";
import { ADA, callShop, OWN } from "../phone/testing.ts";

export async function deskShop({ ownComputer = true } = {}) {
  const holder: { now: () => Date } = { now: () => new Date() };
  const elevenLabs = await fakeElevenLabs(() => holder.now());
  const shop = await callShop({ env: elevenLabs.env, ownComputer });
  const { client, service, twilio, number, leg, pass } = shop;
  holder.now = () => service.service.now();
  await client.call("PUT", "/frontdesk-account", { key: ELEVENLABS_KEY });
  const { template } = (await client.call<FrontdeskBriefReply>("GET", "/frontdesk-brief")).body;
  const brief = { ...template.brief, business_name: "Oak & Co", one_liner: "We mend bicycles." };
  const saved = await client.call<FrontdeskBriefReply>("PUT", "/frontdesk-brief", { brief });
  await client.call("PATCH", `/twilio-numbers/${number}`, { ilvy_answers_inbound: true });
  await pass(0);
  return {
    ...shop,
    elevenLabs,
    brief,
    readiness: saved.body.readiness,
    /** Somebody calls. Returns the instructions of the function at Twilio. */
    async ring(from = ADA) {
      const { sid } = leg({ from, status: "in-progress" });
      const instructions = await twilio.calls.answer({ From: from, To: OWN, CallSid: sid });
      return { sid, instructions };
    },
    /** Ends the newest conversation. */
    hangUp(findings: Record<string, unknown>, status = "done") {
      const [conversation] = elevenLabs.conversations;
      if (!conversation) throw new Error("Nobody talks.");
      Object.assign(conversation, { status, seconds: 40, findings });
      const { call_sid } = conversation.call.conversation_initiation_client_data.dynamic_variables;
      const ended = twilio.calls.legs.find(({ sid }) => sid === call_sid);
      Object.assign(ended ?? {}, { status: "completed", duration: "41" });
    },
    log: async () => (await client.call<{ calls: AiCall[] }>("GET", "/ai-calls")).body.calls,
  };
}
