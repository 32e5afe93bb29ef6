import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { answersOf, type FakeCalls } from "../../core/providers/twilio-calls-testing.ts";
import { type AnsweringHours, modeAt } from "./function.ts";
import { functionSource } from "./source.ts";

const OWN = "+14165550100";
const CALLER = "+14165550111";

/** The function as it runs at Twilio, with these rules. */
function atTwilio(rules: Record<string, object>) {
  const variables = Object.fromEntries(
    Object.entries(rules).map(([name, value]) => [name, JSON.stringify(value)]),
  );
  const calls = {
    source: functionSource(),
    variables,
    files: {},
    answer: answersOf,
  } as unknown as FakeCalls;
  return (event: Record<string, string>) =>
    calls.answer({ From: CALLER, To: OWN, CallSid: "CA1", ...event });
}

const account = { client: "u1" };
const number = { takesCalls: true, greeting: "Hi & welcome" };
const usual = { ACCOUNT: account, N14165550100: number };

test.each([
  ["rings the app first", {}, {}, "<Client>u1</Client></Dial>"],
  [
    "takes a message when nobody answers",
    {},
    { step: "rung", DialCallStatus: "no-answer" },
    "<Say>Hi &amp; welcome</Say><Record",
  ],
  [
    "ends after a conversation",
    {},
    { step: "rung", DialCallStatus: "completed" },
    "<Response><Hangup/>",
  ],
  [
    "forwards what the app doesn't take",
    { ACCOUNT: { ...account, mobile: "+14165550122" } },
    { step: "rung", DialCallStatus: "busy" },
    "<Number>+14165550122</Number>",
  ],
  [
    "calls nobody for a suspended account",
    { ACCOUNT: { ...account, mobile: "+14165550122", suspended: true } },
    { step: "rung", DialCallStatus: "busy" },
    "<Record",
  ],
  ["takes no calls for a number that is switched off", { N14165550100: {} }, {}, "takes no calls"],
  [
    "calls from the user's own number",
    {},
    { From: "client:u1", To: CALLER, from: OWN },
    `callerId="${OWN}"><Number>${CALLER}</Number>`,
  ],
  [
    "calls from no other number",
    {},
    { From: "client:u1", To: CALLER, from: "+14165550199" },
    "can't call from this number",
  ],
  ["doesn't call itself", {}, { From: "client:u1", To: OWN, from: OWN }, "your own number"],
  [
    "calls nobody without a number",
    {},
    { From: "client:u1", To: "", from: OWN },
    "no phone number",
  ],
  [
    "brings back somebody from hold",
    {},
    { From: "client:u1", To: "hold:CA7", from: "" },
    "<Queue>CA7</Queue>",
  ],
  [
    "rings the cell behind the receptionist's own number",
    { N14165550100: { ...number, isHers: true, cell: "+14165550122" } },
    {},
    "<Number>+14165550122</Number></Dial>",
  ],
  [
    "rings no cell that has just sent the call here",
    { N14165550100: { ...number, isHers: true, cell: "+14165550122" } },
    { ForwardedFrom: "+14165550122" },
    "<Record",
  ],
  [
    "leaves the user's message on a machine",
    {},
    { step: "spoken-for", AnsweredBy: "machine_end_beep", sound: "/sounds/1" },
    "<Play>/sounds/1</Play>",
  ],
  ["lets nobody wait for ever", {}, { step: "waiting", QueueTime: "1800" }, "<Leave/>"],
])("%s", async (_, rules, event, expected) => {
  expect(await atTwilio({ ...usual, ...rules })(event)).toContain(expected);
});

test("the receptionist takes calls when it is her turn, and a message is taken when she can't", async () => {
  const asked: string[] = [];
  let status = 200;
  const server = createServer(async (request, response) => {
    asked.push(Buffer.concat(await request.toArray()).toString());
    response.writeHead(status).end('<?xml version="1.0"?><Response>\n<Connect/></Response>');
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  await new Promise((there) => server.once("listening", there));
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const always = (mode: string) => ({
    N14165550100: { takesCalls: true, receptionist: true },
    RECEPTIONIST: {
      url,
      key: "k",
      agent: "a",
      zone: "UTC",
      override: { mode, until: null },
      variables: { task: "Listen" },
    },
  });
  const call = (mode: string, event = {}) => atTwilio({ ...usual, ...always(mode) })(event);
  const unanswered = { step: "rung", DialCallStatus: "no-answer" };

  expect(await call("ilvy")).toContain("<Connect/>");
  expect(JSON.parse(asked[0] ?? "")).toMatchObject({ agent_id: "a", from_number: CALLER });
  expect(await call("ring_then_ilvy")).toMatch(/timeout="25" action="[^"]+forwarded"><Client>/);
  expect(await call("ring_then_ilvy", unanswered)).toContain("<Connect/>");
  const hers = { step: "spoken-for", From: OWN, To: CALLER, AnsweredBy: "human", person: "Ada" };
  expect(await call("ilvy", hers)).toContain("<Connect/>");
  expect(JSON.parse(asked.at(-1) ?? "")).toMatchObject({
    direction: "outbound",
    conversation_initiation_client_data: {
      dynamic_variables: { person: "Ada", number: CALLER, task: "Listen" },
    },
  });
  expect(await call("ring_then_voicemail", unanswered)).toContain("<Record");
  status = 500;
  expect(await call("ilvy")).toContain("<Client>");
  expect(await call("ilvy", unanswered)).toContain("<Record");
});

test.each<[string, string, Partial<AnsweringHours>]>([
  ["ilvy", "2027-03-01T14:00:00Z", {}],
  // It is nine o'clock in Toronto.
  ["ring_then_ilvy", "2027-03-01T14:00:00Z", { hours: { 1: [["09:00", "17:00"]] } }],
  ["ilvy", "2027-03-01T13:59:00Z", { hours: { 1: [["09:00", "17:00"]] } }],
  ["ilvy", "2027-03-01T22:00:00Z", { hours: { 1: [["09:00", "17:00"]] } }],
  ["ilvy", "2027-03-02T14:00:00Z", { hours: { 1: [["09:00", "17:00"]] } }],
  // A bar that closes at two on Tuesday morning.
  ["ilvy", "2027-03-01T22:59:00Z", { hours: { 1: [["18:00", "02:00"]] } }],
  ["ring_then_ilvy", "2027-03-02T04:59:00Z", { hours: { 1: [["18:00", "02:00"]] } }],
  ["ring_then_ilvy", "2027-03-02T06:59:00Z", { hours: { 1: [["18:00", "02:00"]] } }],
  ["ilvy", "2027-03-02T07:00:00Z", { hours: { 1: [["18:00", "02:00"]] } }],
  ["ilvy", "2027-03-01T06:00:00Z", { hours: { 1: [["18:00", "02:00"]] } }],
  [
    "ring_then_voicemail",
    "2027-03-01T14:00:00Z",
    { override: { mode: "ring_then_voicemail", until: "2027-03-01T15:00:00Z" } },
  ],
  [
    "ilvy",
    "2027-03-01T15:00:00Z",
    { override: { mode: "ring_then_voicemail", until: "2027-03-01T15:00:00Z" } },
  ],
])("%s at %s with %o", (mode, time, hours) => {
  expect(modeAt({ zone: "America/Toronto", ...hours }, new Date(time))).toBe(mode);
});
