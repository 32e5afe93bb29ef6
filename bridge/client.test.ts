import { expect, test } from "vitest";
import { createBridge, neededUntil } from "./client.ts";
import { decodeFrame, encodeFrame } from "./frame.ts";
import type { RequestMessage } from "./messages.ts";

/** A page whose requests wait in a list until the test answers them. */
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
  return { api, requests, say: (message: object) => deliver(encodeFrame(message)), close };
}

test("arguments cross as they were given, absent ones apart from null, and filled where that is promised", () => {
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

test("each reply settles its own request, and the end of the program all others", async () => {
  const { api, requests, say, close } = connect();
  const [first, second, third] = [1, 2, 3].map((n) => api.tags.delete(`t${n}`));
  const [one, two] = requests.map(({ id }) => id);
  say({ id: two, error: { message: "In use.", code: "CONFLICT", count: 3 } });
  say({ id: one, value: "done" });
  await expect(second).rejects.toMatchObject({ message: "In use.", code: "CONFLICT", count: 3 });
  expect(await first).toBe("done");
  close();
  await expect(third).rejects.toThrow("Halvery was closed");
  await expect(api.tags.list()).rejects.toThrow("Halvery was closed");
});

test("links reach every listener until all are removed", () => {
  const { api, say } = connect();
  const seen: string[] = [];
  for (const name of ["a", "b"]) api.auth.onProtocolCallback((url) => seen.push(name + url));
  say({ push: "auth:protocolCallback", args: [":1"] });
  api.auth.removeProtocolCallback();
  say({ push: "auth:protocolCallback", args: [":2"] });
  expect(seen).toEqual(["a:1", "b:1"]);
});

test("a long list comes in pieces that end anywhere, in any order, and may begin anew", async () => {
  const { api, requests, say } = connect();
  const list = api.contacts.list();
  const id = requests[0]?.id;
  const rows = [{ first_name: ",\n" }, { first_name: "Zoë" }, { first_name: "Ana" }];
  const [two, one, three] = rows.map((row, place) => JSON.stringify([place, row.first_name]));
  const text = Buffer.from(`[${one},\n${two},${three}]`);
  const names = ["first_name"];
  say({ id, piece: 0, text: text.subarray(0, 10), names });
  // The second one cuts a letter in two.
  const cuts = [0, text.indexOf("ë") + 1, text.indexOf("\n") + 1, text.length];
  for (let i = 0; i < 3; i++)
    say({ id, piece: i, text: text.subarray(cuts[i], cuts[i + 1]), names });
  say({ id, complete: true });
  expect(await list).toEqual(rows);
  expect(requests.slice(1)).toEqual([1, 1, 2, 3].map((read) => ({ id, read })));
});

test("an answer that nobody needs any more is dropped, and no other", async () => {
  const { api, requests, say } = connect();
  const screen = new AbortController();
  const [done, dropped] = neededUntil(screen.signal, () => [api.tags.list(), api.contacts.list()]);
  const other = api.contacts.list();
  const [first, second, third] = requests.map(({ id }) => id);
  say({ id: first, value: [] });
  screen.abort();
  await expect(dropped).rejects.toThrow("aborted");
  say({ id: second, piece: 0, text: Buffer.from("[") });
  say({ id: third, value: [1] });
  expect([await done, await other]).toEqual([[], [1]]);
  expect(requests.slice(3)).toEqual([{ id: second, dropped: true }]);
});
