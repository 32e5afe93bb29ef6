import { writeFile } from "node:fs/promises";
import { setTimeout as pause, setImmediate } from "node:timers/promises";
import { expect, test } from "vitest";
import { tags } from "../../bridge/contract/tags.ts";
import { decodeFrame, encodeFrame } from "../../bridge/frame.ts";
import { JsonText } from "../../bridge/json-text.ts";
import type { ReplyMessage } from "../../bridge/messages.ts";
import { connectPage, createEndpoint } from "./endpoint.ts";

test("a long list is sent only as fast as the page reads it, and stops when the page drops it", async () => {
  const endpoint = createEndpoint();
  let created = 0;
  let isClosed = false;
  async function* pieces() {
    try {
      for (;;) yield Buffer.from(`${created++}`);
    } finally {
      isClosed = true;
    }
  }
  endpoint.handlers.set(tags.list.channel, () => new JsonText((take) => take(pieces())));
  const replies: ReplyMessage[] = [];
  const page = connectPage(endpoint, (frame) => replies.push(decodeFrame(frame) as ReplyMessage));
  const receive = async (message: object) => {
    page.receive(encodeFrame(message));
    await setImmediate();
  };

  await receive({ id: 1, channel: tags.list.channel, args: [] });
  const ahead = replies.length;
  await receive({ id: 1, read: 5 });
  expect(replies).toHaveLength(ahead + 5);
  expect(isClosed).toBe(false);
  await receive({ id: 1, dropped: true });
  expect(isClosed).toBe(true);
  expect(created).toBe(ahead + 5);
});

test("a search that nobody needs any more is cancelled even before its first result", async () => {
  const endpoint = createEndpoint();
  const cancelled = Promise.withResolvers<void>();
  const endless = new JsonText(async (_, unneeded) => {
    await pause(60_000, undefined, { signal: unneeded }).catch(cancelled.resolve);
    unneeded?.throwIfAborted();
  });
  endpoint.handlers.set(tags.list.channel, () => endless);
  const page = connectPage(endpoint, () => {});
  const answered = page.receive(encodeFrame({ id: 1, channel: tags.list.channel, args: [] }));
  await setImmediate();
  page.receive(encodeFrame({ id: 1, dropped: true }));
  await cancelled.promise;
  await answered;
});

test.skipIf(process.platform !== "linux")(
  "if the disk is full, the page gets a text for the user",
  async () => {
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
  },
);
