import { setImmediate } from "node:timers/promises";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { MAYBE_SAVED, UNTRUSTED_CERTIFICATE } from "../../domain/errors.ts";
import { jsonWith } from "../io/post-rows.ts";
import { signIn } from "./auth-service.ts";
import { LONG_READ_TIMEOUT_MS, OUTDATED } from "./request.ts";
import { clearSessionToken, loadSessionToken } from "./session.ts";
import { READ_TIMEOUT_MS } from "./silence.ts";
import { type Answer, fakeService, signInAs } from "./testing.ts";
import { type WorkerOptions, workerApi, workerApiDataUrl, workerApiPieces } from "./worker-api.ts";

let token: string;

beforeEach(() => {
  token = signInAs("u1");
});

const failureOf = (run: Promise<unknown>) =>
  run.then(
    () => "succeeded",
    ({ status, code, message }) => ({ status, code, message }),
  );

test("sends the token, the query and the body, and returns the reply", async () => {
  const received = await fakeService(() => [200, { contact: { id: "c1" } }]);
  const reply = await workerApi("/contacts?a=1", {
    method: "PATCH",
    query: { limit: 50, q: "", tag: undefined, a: "é&", none: null },
    body: { email: null },
  });
  expect(reply).toEqual({ contact: { id: "c1" } });
  expect(received).toEqual([
    {
      method: "PATCH",
      path: "/contacts?a=%C3%A9%26&limit=50",
      token,
      body: { email: null },
    },
  ]);
});

test.each<[string, Answer, unknown]>([
  ["nothing", [204, ""], null],
  ["no JSON", [200, "<p>ok"], null],
  ["an error", [404, { error: "NOT_FOUND", message: "Gone." }], [404, "NOT_FOUND", "Gone."]],
  [
    "a proxy that takes nothing so large",
    [413, "<h1>413"],
    [413, "HTTP_ERROR", expect.stringContaining("takes nothing so large")],
  ],
  ["a page", [500, "<p>oh no"], [500, "HTTP_ERROR", "HTTP 500"]],
  [
    "a service from before this program",
    [404, { error: "NOT_FOUND", message: "There is nothing at /x." }],
    [404, "NOT_FOUND", OUTDATED],
  ],
])("a reply of %s", async (_, answer, result) => {
  const received = await fakeService(() => answer);
  const outcome = await workerApi("/x").catch((e) => [e.status, e.code, e.message]);
  expect(outcome).toEqual(result);
  expect(received).toHaveLength(1);
});

test("while a proxy says that the service is away, reads wait and writes fail", async () => {
  let failures = 5;
  await fakeService(() => (failures-- > 0 ? [502, "<h1>502 Bad Gateway</h1>"] : [200, {}]));
  expect(await failureOf(workerApi("/x", { method: "POST" }))).toMatchObject({
    code: "NETWORK",
    message: expect.stringContaining("is away"),
  });
  expect(await workerApi("/x")).toEqual({});
});

test("if a proxy gives up waiting for a write, the error says that the write may have succeeded", async () => {
  await fakeService(() => [504, "<h1>504 Gateway Time-out</h1>"]);
  const restore = workerApi("/backup/restore", { method: "POST", body: {} });
  expect(await failureOf(restore)).toMatchObject({ code: "NETWORK", message: MAYBE_SAVED });
});

test.each(["GET", "DELETE", "POST"] as const)(
  "%s is repeated if there is no reply, and a repeated POST has the same id",
  async (method) => {
    let failures = 2;
    const received = await fakeService(() => (failures-- > 0 ? "drop" : [200, {}]));
    expect(await failureOf(workerApi("/x", { method }))).toBe("succeeded");
    const ids = received.map(({ requestId }) => requestId);
    expect(ids).toEqual(Array(3).fill(method === "POST" ? expect.any(String) : undefined));
    expect(new Set(ids).size).toBe(1);
  },
);

test("if the reply to a save is lost, the error says that it may have succeeded, even if repeating it fails", async () => {
  await fakeService(() => "drop");
  const { fetch } = globalThis;
  let isAway = false;
  vi.spyOn(globalThis, "fetch").mockImplementation((...request) => {
    if (isAway) throw new Error("fetch failed", { cause: { code: "ENETUNREACH" } });
    isAway = true;
    return fetch(...request);
  });
  const save = () => failureOf(workerApi("/deals", { method: "POST", body: {} }));
  expect(await save()).toMatchObject({ code: "NETWORK", message: MAYBE_SAVED });
  expect(await save()).toMatchObject({ message: "fetch failed (ENETUNREACH)" });
});

test("a POST whose body is sent in pieces isn't repeated", async () => {
  const received = await fakeService(() => "drop");
  const body = jsonWith({ mode: "merge" }, "data", () => [Buffer.from("{}")]);
  const restore = workerApi("/backup/restore", { method: "POST", body });
  expect(await failureOf(restore)).toMatchObject({ code: "NETWORK" });
  expect(received).toHaveLength(1);
});

test("the session is deleted if the service has ended it, but not after a wrong password", async () => {
  let message = "Wrong password.";
  await fakeService(() => [401, { error: "UNAUTHORIZED", message }]);
  expect(await failureOf(workerApi("/me"))).toEqual({ status: 401, code: "UNAUTHORIZED", message });
  expect(loadSessionToken()).toBe(token);

  message = "Session ended. Sign in again.";
  const late = failureOf(workerApi("/me"));
  const next = signInAs("u2");
  await late;
  expect(loadSessionToken()).toBe(next);

  expect(await failureOf(workerApi("/me"))).toEqual({
    status: 401,
    code: "UNAUTHORIZED",
    message: "Session invalid or expired. Sign in again.",
  });
  expect(await failureOf(workerApi("/me"))).toMatchObject({ code: "NOT_SIGNED_IN" });
});

test.each<[string, WorkerOptions, string]>([
  ["/contacts/../admin", {}, "BAD_PATH"],
  ["/contacts/%2E%2e/admin", {}, "BAD_PATH"],
  ["/contacts\\..\\admin", {}, "BAD_PATH"],
  ["/contacts", { method: "POST", body: "{}" as unknown as object }, "BODY_PRE_ENCODED"],
])("%s is refused before it is sent", async (path, options, code) => {
  const received = await fakeService(() => [200, {}]);
  expect(await failureOf(workerApi(path, options))).toMatchObject({ code });
  expect(received).toEqual([]);
  expect(await workerApi("/files/a..b?next=../x")).toEqual({});
});

test("a picture is returned as a data URL", async () => {
  await fakeService(() => [200, "hi"]);
  expect(await workerApiDataUrl("/view")).toBe("data:application/json;base64,aGk=");
  clearSessionToken();
  expect(await failureOf(workerApiDataUrl("/view"))).toMatchObject({ code: "NOT_SIGNED_IN" });
});

test.each([
  {
    what: "a backup",
    timeoutMs: LONG_READ_TIMEOUT_MS,
    ask: () => workerApiPieces("/backup").next(),
  },
  {
    what: "a sign-in",
    timeoutMs: READ_TIMEOUT_MS,
    ask: () => signIn("maya@shop.test", "correct horse"),
  },
])("$what fails if the service hangs, and isn't repeated", async ({ timeoutMs, ask }) => {
  const received = await fakeService(() => "hang");
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const failure = expect(ask()).rejects.toMatchObject({
    code: "NETWORK",
    message: expect.stringContaining("The account service doesn't answer."),
  });
  await expect.poll(() => received).toHaveLength(1);
  let isOver = false;
  void failure.then(() => {
    isOver = true;
  });
  vi.advanceTimersByTime(timeoutMs / 2);
  await setImmediate();
  expect(isOver).toBe(false);
  vi.advanceTimersByTime(timeoutMs / 2);
  await failure;
  expect(received).toHaveLength(1);
});

/** Makes timers pass fifty times as fast. The steps are small, so that a busy computer can still answer in between. */
function runClockFaster(): void {
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const clock = setInterval(() => vi.advanceTimersByTime(100), 2);
  onTestFinished(() => {
    clearInterval(clock);
    vi.useRealTimers();
  });
}

test("a read without a reply is sent once more, unless the service answers nobody", async () => {
  let isThere = true;
  const received = await fakeService(() => (isThere && received.length > 1 ? [200, []] : "hang"));
  runClockFaster();
  expect(await workerApi("/contacts")).toEqual([]);
  expect(received.map(({ method }) => method)).toEqual(["GET", "HEAD", "GET"]);
  // Once there is a reply, the service isn't asked whether it is there.
  received.splice(0, 1);
  expect(await workerApi("/contacts")).toEqual([]);
  await new Promise((resolve) => setTimeout(resolve, READ_TIMEOUT_MS));
  expect(received.map(({ method }) => method)).toEqual(["HEAD", "GET", "GET"]);
  isThere = false;
  received.length = 0;
  expect(await failureOf(workerApi("/contacts"))).toMatchObject({
    code: "NETWORK",
    message: "The account service doesn't answer.",
  });
  expect(received.map(({ method }) => method)).toEqual(["GET", "HEAD"]);
});

test("a write waits while the service answers other requests, and fails when it hangs", async () => {
  const methods: string[] = [];
  await fakeService(({ method }) => (methods.push(method) === 2 ? [200, {}] : "hang"));
  runClockFaster();
  const write = () => failureOf(workerApi("/contacts", { method: "POST", body: {} }));
  expect(await write()).toMatchObject({ code: "NETWORK", message: MAYBE_SAVED });
  expect(methods).toEqual(["POST", "HEAD", "POST", "HEAD"]);
  // The next write isn't even sent.
  expect(await write()).toMatchObject({ message: "The account service doesn't answer." });
  expect(methods).toEqual(["POST", "HEAD", "POST", "HEAD", "HEAD"]);
});

test("a small write without a reply is sent once more, and the first reply counts", async () => {
  let writes = 0;
  let isOlder = false;
  const received = await fakeService(({ method }) => {
    if (method === "HEAD") return writes < 4 ? [isOlder ? 401 : 200] : "hang";
    return ++writes % 2 ? "hang" : [201, { id: "c1" }];
  });
  runClockFaster();
  const write = (method: "POST" | "PUT") => workerApi("/contacts", { method, body: {} });
  expect(await write("POST")).toEqual({ id: "c1" });
  const ids = received.flatMap(({ method, requestId }) => (method === "POST" ? [requestId] : []));
  expect(ids).toEqual([expect.any(String), ids[0]]);

  // An older service would do a late POST twice.
  isOlder = true;
  expect(await write("PUT")).toEqual({ id: "c1" });
  received.length = 0;
  setTimeout(() => (writes = 4), 100_000);
  expect(await failureOf(write("POST"))).toMatchObject({ message: MAYBE_SAVED });
  expect(received.filter(({ method }) => method === "POST")).toHaveLength(1);
});

test.each([
  ["UND_ERR_CONNECT_TIMEOUT", "The account service doesn't answer."],
  ["DEPTH_ZERO_SELF_SIGNED_CERT", UNTRUSTED_CERTIFICATE],
])("after the error %s, the request isn't repeated", async (code, message) => {
  await fakeService(() => [200, {}]);
  const fetch = vi
    .spyOn(globalThis, "fetch")
    .mockRejectedValue(new Error("fetch failed", { cause: { code } }));
  onTestFinished(() => fetch.mockRestore());
  expect(await failureOf(workerApi("/contacts"))).toMatchObject({ code: "NETWORK", message });
  // After an unknown certificate, the request is sent again with the certificates of the system.
  expect(fetch).toHaveBeenCalledTimes(message === UNTRUSTED_CERTIFICATE ? 2 : 1);
});
