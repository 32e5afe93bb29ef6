import { expect, test } from "vitest";
import { createBridge, neededUntil } from "./client.ts";
import { decodeFrame, encodeFrame } from "./frame.ts";
import type { RequestMessage } from "./messages.ts";

/** Returns the page's `api`, and a list of its requests, which the test answers by `reply`. */
function connect() {
  const requests: RequestMessage[] = [];
  let deliver: (frame: Uint8Array) => void = () => {};
  let close = () => {};
  const api = createBridge({
    send: (frame) => void requests.push(decodeFrame(frame) as RequestMessage),
    onFrame: (listener) => {
      deliver = listener;
    },
    onClose: (listener) => {
      close = listener;
    },
  });
  return { api, requests, reply: (message: object) => deliver(encodeFrame(message)), close };
}

test("arguments arrive as the page gave them: undefined isn't null, and `fill` adds defaults", () => {
  const { api, requests } = connect();
  const bytes = new Uint8Array([1, 2]);
  api.auth.signUp("a@b.test", "pw", undefined);
  api.contacts.update("c1", { email: null }, {});
  api.import.fileBuffer(bytes, "a.csv", {});
  expect(requests.map(({ channel, args }) => [channel, args])).toEqual([
    ["auth:signUp", ["a@b.test", "pw", undefined]],
    ["contacts:update", ["c1", { email: null }, {}]],
    ["import:fileBuffer", [bytes, "a.csv", {}, null, 0, [], null]],
  ]);
});

test("each reply belongs to one request, and the end of the program rejects the others", async () => {
  const { api, requests, reply, close } = connect();
  const [first, second, third] = [1, 2, 3].map((n) => api.tags.delete(`t${n}`));
  const [firstId, secondId] = requests.map(({ id }) => id);
  reply({ id: secondId, error: { message: "In use.", code: "CONFLICT", count: 3 } });
  reply({ id: firstId, value: "done" });
  await expect(second).rejects.toMatchObject({ message: "In use.", code: "CONFLICT", count: 3 });
  expect(await first).toBe("done");
  close();
  await expect(third).rejects.toThrow("Halvery was closed");
  await expect(api.tags.list()).rejects.toThrow("Halvery was closed");
});

test("links reach every listener until all are removed", () => {
  const { api, reply } = connect();
  const seen: string[] = [];
  for (const name of ["a", "b"]) api.auth.onProtocolCallback((url) => seen.push(name + url));
  reply({ push: "auth:protocolCallback", args: [":1"] });
  api.auth.removeProtocolCallback();
  reply({ push: "auth:protocolCallback", args: [":2"] });
  expect(seen).toEqual(["a:1", "b:1"]);
});

test("a long list is read from pieces that end anywhere, with rows in any order, and can start again", async () => {
  const { api, requests, reply } = connect();
  const list = api.contacts.list();
  const id = requests[0]?.id;
  const rows = [{ first_name: ",\n" }, { first_name: "Zoë" }, { first_name: "Ana" }];
  const [first, second, third] = rows.map((row, i) => JSON.stringify([i, row.first_name]));
  const text = Buffer.from(`[${second},\n${first},${third}]`);
  const names = ["first_name"];
  reply({ id, piece: 0, text: text.subarray(0, 10), names });
  // The second cut is between the two bytes of "ë".
  const cuts = [0, text.indexOf("ë") + 1, text.indexOf("\n") + 1, text.length];
  for (let i = 0; i < 3; i++)
    reply({ id, piece: i, text: text.subarray(cuts[i], cuts[i + 1]), names });
  reply({ id, complete: true });
  expect(await list).toEqual(rows);
  expect(requests.slice(1)).toEqual([1, 1, 2, 3].map((read) => ({ id, read })));
});

test("only the reply that nobody needs any more is dropped", async () => {
  const { api, requests, reply } = connect();
  const screen = new AbortController();
  const [done, dropped] = neededUntil(screen.signal, () => [api.tags.list(), api.contacts.list()]);
  const other = api.contacts.list();
  const [first, second, third] = requests.map(({ id }) => id);
  reply({ id: first, value: [] });
  screen.abort();
  await expect(dropped).rejects.toThrow("aborted");
  reply({ id: second, piece: 0, text: Buffer.from("[") });
  reply({ id: third, value: [1] });
  expect([await done, await other]).toEqual([[], [1]]);
  expect(requests.slice(3)).toEqual([{ id: second, dropped: true }]);
});
