/** A shop with a Twilio account, whose first number takes calls. */
import { vi } from "vitest";
import type { CallsPage } from "../../domain/api/phone/calls.ts";
import type { NumbersReply } from "../../domain/api/phone.ts";
import { type FakeLeg, sid } from "../core/providers/twilio-calls-testing.ts";
import { fakeTwilio } from "../core/providers/twilio-testing.ts";
import { testService } from "../testing.ts";
import { clientName } from "./answering/rules.ts";

export const OWN = "+14165550100";
export const ADA = "+14165550111";

export async function callShop({ publicUrl = "", env = {}, ownComputer = true } = {}) {
  for (const kind of ["error", "warn"] as const) {
    vi.spyOn(console, kind).mockImplementation(() => {});
  }
  const holder: { service?: ReturnType<typeof testService> } = {};
  const now = () => holder.service?.service.now() ?? new Date();
  const twilio = await fakeTwilio(now);
  const service = testService({
    env: { ...twilio.env, ...env },
    publicUrl: () => publicUrl,
    ownComputer,
  });
  holder.service = service;
  const client = await service.signUp();
  const selected_sids = [...twilio.numbers.values()].map(({ sid }) => sid);
  await client.call("POST", "/twilio-numbers/connect", { ...twilio.login, selected_sids });
  const { numbers } = (await client.call<NumbersReply>("GET", "/twilio-numbers")).body;
  const number = numbers.find(({ phone_number }) => phone_number === OWN)?.id ?? "";
  const switched = await client.call("POST", `/voice/numbers/${number}`, { enabled: true });

  const leg = (fields: Partial<FakeLeg>): FakeLeg => {
    const whole: FakeLeg = {
      sid: sid("CA"),
      from: ADA,
      to: OWN,
      direction: "inbound",
      status: "completed",
      start_time: now().toUTCString(),
      duration: "0",
      ...fields,
    };
    twilio.calls.legs.unshift(whole);
    return whole;
  };
  const app = `client:${clientName(client.account)}`;
  return {
    service,
    client,
    twilio,
    number,
    switched,
    app,
    leg,
    /** Somebody calls, and the app rings. `rung` says whether somebody answers. */
    call(fields: Partial<FakeLeg> = {}, rung: Partial<FakeLeg> = { status: "no-answer" }) {
      const caller = leg(fields);
      leg({
        parent_call_sid: caller.sid,
        from: caller.from,
        to: app,
        direction: "outbound-dial",
        ...rung,
      });
      return caller;
    },
    async pass(time: number) {
      service.setTime(time);
      await service.service.tick();
      // Runs the jobs that follow from new calls.
      await service.service.tick();
    },
    calls: async (query = "") => (await client.call<CallsPage>("GET", `/calls${query}`)).body,
  };
}
