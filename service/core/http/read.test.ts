import { expect, onTestFinished, test, vi } from "vitest";
import { testService } from "../../testing.ts";

test.each([
  ["{broken", 400, "The request is not valid JSON."],
  ["null", 400, /expected object/],
  ['{"email":"a@b.test"}', 400, "Password: Invalid input: expected string, received undefined."],
  [`{"email":"${"a".repeat(300)}@b.test"}`, 400, "Email is longer than 254 characters."],
  [`"${"x".repeat(3 * 1024 * 1024)}"`, 413, "The request is larger than 0.1 MB."],
])("a body like %.20s is refused with %i", async (body, status, message) => {
  const { service } = testService();
  const headers = { "content-type": "application/json" };
  const request = new Request("http://service/login", { method: "POST", headers, body });
  const reply = await service.fetch(request);
  expect(reply.status).toBe(status);
  expect(((await reply.json()) as { message: string }).message).toMatch(message);
});

test.each(["/signup", "/book/manage/anything"])(
  "requests to %s without a sign-in have a size limit",
  async (path) => {
    const { call } = testService();
    expect((await call("POST", path, { name: "x".repeat(200_000) })).status).toBe(413);
  },
);

test("a form with too many fields is refused", async () => {
  const { service } = testService();
  const body = new URLSearchParams("a&".repeat(2_000));
  const request = new Request("http://service/twilio/somebody/calls", { method: "POST", body });
  const reply = await service.fetch(request);
  expect(await reply.json()).toMatchObject({ message: "The form holds too many fields." });
});

/** Requests that send one part and then pause until they are ended. */
function unfinished(many: number, size: number, send: (body: ReadableStream) => Promise<Response>) {
  const part = new Uint8Array(size);
  const ends: (() => void)[] = [];
  const start = (body: ReadableStreamDefaultController) => {
    body.enqueue(part);
    ends.push(() => body.error(new Error("The line broke")));
  };
  const replies = Array.from({ length: many }, () => send(new ReadableStream({ start })));
  return {
    first: Promise.race(replies),
    async end() {
      for (const end of ends) end();
      await Promise.all(replies);
    },
  };
}

test("unfinished uploads are limited, and other users can still upload", async () => {
  const { service, signUp } = testService();
  const [greedy, other] = [await signUp(), await signUp()];
  const post = (path: string, headers: Record<string, string>, body: RequestInit["body"]) =>
    service.fetch(
      new Request(`http://service${path}`, {
        method: "POST",
        headers,
        body,
        duplex: "half",
      } as RequestInit),
    );
  const upload = ({ token }: { token: string }, body: RequestInit["body"]) =>
    post(
      "/record-files",
      { "content-type": "application/json", authorization: `Bearer ${token}` },
      body,
    );
  const uploads = unfinished(16, 20_000_000, (body) => upload(greedy, body));
  expect((await uploads.first).status).toBe(429);
  expect((await upload(other, "{}")).status).toBe(400);
  await uploads.end();
  expect((await upload(greedy, "{}")).status).toBe(400);

  const forms = unfinished(40, 1_000_000, (body) => post("/twilio/somebody/calls", {}, body));
  expect((await forms.first).status).toBe(429);
  await forms.end();
});

test("an unfinished request without a sign-in ends after two minutes", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const { service } = testService();
  const body = new ReadableStream({ start: (sink) => sink.enqueue(Buffer.from("{")) });
  const headers = { "content-type": "application/json" };
  const request = new Request("http://service/login", {
    method: "POST",
    headers,
    body,
    duplex: "half",
  });
  const reply = service.fetch(request);
  await vi.advanceTimersByTimeAsync(120_000);
  expect((await reply).status).toBe(422);
});

test.each([
  ["/contacts", { first_name: "Ada", emial: "ada@tessier.test" }, "emial"],
  ["/import/contacts", { custom_name: "A file", rows: [{ emial: "a@b.test" }] }, "rows.0.emial"],
  [
    "/playbooks",
    { key: "a", name: "A", id: "b", created_at: "", elevenlabs_agent_id: null },
    undefined,
  ],
  // All desktops send this field.
  ["/import/contacts", { custom_name: "A file", rows: [], batch: { last: true } }, undefined],
])("an unknown field sent to %s is named in the error", async (path, sent, field) => {
  const { call } = await testService().signUp();
  expect((await call("POST", path, sent)).body.field).toBe(field);
});
