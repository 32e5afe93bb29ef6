import { writeFile } from "node:fs/promises";
import { setTimeout as pause, setImmediate } from "node:timers/promises";
import { expect, test } from "vitest";
import { tags } from "../../bridge/contract/tags.ts";
import { decodeFrame, encodeFrame } from "../../bridge/frame.ts";
import { JsonText } from "../../bridge/json-text.ts";
import type { ReplyMessage } from "../../bridge/messages.ts";
import { connectPage, createEndpoint } from "./endpoint.ts";

test("a long list waits for the page to read it, and ends at its source when it is dropped", async () => {
  const endpoint = createEndpoint();
  let made = 0;
  let isClosed = false;
  async function* pieces() {
    try {
      for (;;) yield Buffer.from(`${made++}`);
    } finally {
      isClosed = true;
    }
  }
  endpoint.handlers.set(tags.list.channel, () => new JsonText((take) => take(pieces())));
  const replies: ReplyMessage[] = [];
  const page = connectPage(endpoint, (frame) => replies.push(decodeFrame(frame) as ReplyMessage));
  const say = async (message: object) => {
    page.receive(encodeFrame(message));
    await setImmediate();
  };

  await say({ id: 1, channel: tags.list.channel, args: [] });
  const ahead = replies.length;
  await say({ id: 1, read: 5 });
  expect(replies).toHaveLength(ahead + 5);
  expect(isClosed).toBe(false);
  await say({ id: 1, dropped: true });
  expect(isClosed).toBe(true);
  expect(made).toBe(ahead + 5);
});

test("a search that nobody needs any more is called off before anything of it comes", async () => {
  const endpoint = createEndpoint();
  const calledOff = Promise.withResolvers<void>();
  const endless = new JsonText(async (_, unneeded) => {
    await pause(60_000, undefined, { signal: unneeded }).catch(calledOff.resolve);
    unneeded?.throwIfAborted();
  });
  endpoint.handlers.set(tags.list.channel, () => endless);
  const page = connectPage(endpoint, () => {});
  const answered = page.receive(encodeFrame({ id: 1, channel: tags.list.channel, args: [] }));
  await setImmediate();
  page.receive(encodeFrame({ id: 1, dropped: true }));
  await calledOff.promise;
  await answered;
});

test.skipIf(process.platform !== "linux")("a full disk is told in words", async () => {
  const endpoint = createEndpoint();
  endpoint.handlers.set(tags.list.channel, () => writeFile("/dev/full", "-"));
  const reply = await new Promise<Uint8Array>((resolve) => {
    connectPage(endpoint, resolve).receive(
      encodeFrame({ id: 1, channel: tags.list.channel, args: [] }),
    );
  });
  expect(decodeFrame(reply)).toMatchObject({
    error: { message: expect.stringMatching(/^The disk is full\./) },
  });
});
