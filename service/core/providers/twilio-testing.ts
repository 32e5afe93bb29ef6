/** A fake Twilio account for tests. One address replaces all of Twilio's hosts. */
import { randomBytes } from "node:crypto";
import type { AddressInfo } from "node:net";
import { serve } from "@hono/node-server";
import { Hono } from "hono";
import { onTestFinished } from "vitest";
import {
  answersOf,
  breakOff,
  type FakeCalls,
  serveCalls,
  serveHosting,
  sid,
} from "./twilio-calls-testing.ts";

interface FakeText {
  sid: string;
  from: string;
  to: string;
  body: string;
  direction: "inbound" | "outbound-api";
  status: string;
  error_code: number | null;
  date_created: string;
  date_sent: string;
  num_media: string;
  num_segments: string;
  pictures: string[];
}

export interface FakeTwilio {
  env: { TWILIO_URL: string };
  login: { account_sid: string; auth_token: string };
  texts: FakeText[];
  /** Where texts and calls go, by phone number. */
  numbers: Map<string, { sid: string; sms_url: string; voice_url?: string }>;
  calls: FakeCalls;
  receive(from: string, body: string, media?: number): FakeText;
  /** Adds a text without a webhook. */
  take(text: Pick<FakeText, "from" | "to" | "body">): FakeText;
  /**
   * What happens to the next text or call: an error with Twilio's code, or a connection that breaks after the request
   * was accepted.
   */
  next?: { refuse: number } | "break";
  hasMedia: boolean;
  /** How it replies to all requests: "refused" if the user has changed the Auth Token. */
  state: "there" | "refused" | "away";
}

const PNG = Buffer.from("iVBORw0KGgoAAAANSUhEUg==", "base64");

export async function fakeTwilio(now: () => Date): Promise<FakeTwilio> {
  const login = { account_sid: sid("AC"), auth_token: randomBytes(16).toString("hex") };
  const own = { sid: "+14165550100", other: "+18885550100" };
  const fake: FakeTwilio = {
    env: { TWILIO_URL: "" },
    login,
    texts: [],
    state: "there",
    hasMedia: true,
    calls: {
      now,
      deployed: 0,
      legs: [],
      recordings: [],
      newInstructions: [],
      variables: {},
      files: {},
      answer: answersOf,
    },
    numbers: new Map(
      Object.values(own).map((number) => [
        number,
        { sid: sid("PN"), sms_url: "https://old.test/", voice_url: "https://old.test/voice" },
      ]),
    ),
    receive(from, body, media = 0) {
      const text = add({ from, to: own.sid, body, direction: "inbound", status: "received" });
      text.num_media = String(media);
      return text;
    },
    take: (text) => add({ ...text, direction: "outbound-api", status: "queued" }),
  };
  const add = (text: Pick<FakeText, "from" | "to" | "body" | "direction" | "status">): FakeText => {
    const date = now().toUTCString().replace("GMT", "+0000");
    const whole: FakeText = {
      sid: sid("SM"),
      error_code: null,
      date_created: date,
      date_sent: date,
      num_media: "0",
      num_segments: "1",
      pictures: [],
      ...text,
    };
    fake.texts.unshift(whole);
    return whole;
  };

  const app = new Hono();
  const refused = (code: number, status: 400 | 401) =>
    Response.json({ code, message: `Twilio's words for ${code}`, status }, { status });
  app.use(async (c, next) => {
    if (fake.state === "away") return c.text("Bad gateway", 502);
    if (fake.state === "refused") return refused(20003, 401);
    const expected = Buffer.from(`${login.account_sid}:${login.auth_token}`).toString("base64");
    if (c.req.header("authorization") !== `Basic ${expected}`) return refused(20003, 401);
    return next();
  });
  const root = `/2010-04-01/Accounts/${login.account_sid}`;
  const account = { sid: login.account_sid, friendly_name: "Shop", type: "Full", status: "active" };
  const numberRow = (phone_number: string) => ({
    ...fake.numbers.get(phone_number),
    phone_number,
    account_sid: login.account_sid,
    friendly_name: phone_number,
    sms_method: "POST",
  });
  app.get("/2010-04-01/Accounts.json", (c) => c.json({ accounts: [account], next_page_uri: null }));
  app.get(`${root}.json`, (c) => c.json(account));
  app.get(`${root}/Balance.json`, (c) => c.json({ balance: "12.3", currency: "USD" }));
  app.get(`${root}/IncomingPhoneNumbers.json`, (c) => {
    const wanted = c.req.query("PhoneNumber") ?? "";
    const numbers = [...fake.numbers.keys()].filter((number) => number.includes(wanted));
    return c.json({ incoming_phone_numbers: numbers.map(numberRow) });
  });
  app.post(`${root}/IncomingPhoneNumbers.json`, async (c) => {
    const { PhoneNumber = "" } = (await c.req.parseBody()) as Record<string, string>;
    fake.numbers.set(PhoneNumber, { sid: sid("PN"), sms_url: "" });
    return c.json(numberRow(PhoneNumber), 201);
  });
  app.post(`${root}/IncomingPhoneNumbers/:file`, async (c) => {
    const { SmsUrl, VoiceUrl } = (await c.req.parseBody()) as Record<string, string>;
    const [number, known] =
      [...fake.numbers].find(([, { sid }]) => c.req.param("file") === `${sid}.json`) ?? [];
    if (!number || !known) return refused(20404, 400);
    if (SmsUrl !== undefined) known.sms_url = SmsUrl;
    if (VoiceUrl !== undefined) known.voice_url = VoiceUrl;
    return c.json(numberRow(number));
  });
  app.delete(`${root}/IncomingPhoneNumbers/:file`, (c) => {
    const [number] =
      [...fake.numbers].find(([, { sid }]) => c.req.param("file") === `${sid}.json`) ?? [];
    if (!number) return refused(20404, 400);
    fake.numbers.delete(number);
    return c.body(null, 204);
  });
  app.get(`${root}/AvailablePhoneNumbers/:country/:type`, (c) =>
    c.json({
      available_phone_numbers: [
        {
          phone_number: "+14165550177",
          locality: "Toronto",
          capabilities: { SMS: true, voice: true },
        },
      ],
    }),
  );
  app.get("/v1/PhoneNumbers/Countries/:country", (c) =>
    c.json({
      price_unit: "USD",
      phone_number_prices: [{ number_type: "local", current_price: "1.15" }],
    }),
  );
  app.post(`${root}/Messages.json`, async (c) => {
    const form = new URLSearchParams(await c.req.text());
    const { next } = fake;
    fake.next = undefined;
    if (typeof next === "object") return refused(next.refuse, 400);
    const text = fake.take({
      from: form.get("From") ?? "",
      to: form.get("To") ?? "",
      body: form.get("Body") ?? "",
    });
    text.pictures = form.getAll("MediaUrl");
    return next === "break" ? breakOff(c) : c.json(text, 201);
  });
  app.get(`${root}/Messages.json`, (c) => {
    const { To, From } = c.req.query();
    const isWanted = (text: FakeText) => (!To || text.to === To) && (!From || text.from === From);
    return c.json({ messages: fake.texts.filter(isWanted), next_page_uri: null });
  });
  app.get(`${root}/Messages/:sid/Media.json`, (c) => {
    if (!fake.hasMedia) return refused(20404, 400);
    const { num_media = "0" } = fake.texts.find(({ sid }) => sid === c.req.param("sid")) ?? {};
    const uri = (n: number) => `${root}/Messages/${c.req.param("sid")}/Media/ME${n}.json`;
    const media_list = Array.from({ length: Number(num_media) }, (_, n) => ({
      sid: `ME${n}`,
      content_type: "image/png",
      uri: uri(n),
    }));
    return c.json({ media_list });
  });
  app.get(`${root}/Messages/:sid/Media/:medium`, () => new Response(PNG));
  app.get(`${root}/Messages/:file`, (c) =>
    c.json(fake.texts.find(({ sid }) => c.req.param("file") === `${sid}.json`)),
  );

  serveCalls(app, fake, now);
  serveHosting(app, fake.calls);

  const server = serve({ fetch: app.fetch, hostname: "127.0.0.1", port: 0 });
  await new Promise<void>((listening) => server.once("listening", listening));
  onTestFinished(() => void server.close());
  fake.env.TWILIO_URL = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return fake;
}
