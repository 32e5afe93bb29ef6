import { expect, test } from "vitest";
import { type Waiting, waitingBytes } from "./waiting-bytes.ts";

test("the largest unread reply ends before unread replies fill the memory", () => {
  const waiting = waitingBytes<Waiting & { name: string }>({ perAccount: 100, total: 200 });
  const list = (name: string, account: string) => {
    const one = { name, account, body: Buffer.alloc(1), reply: { unfetched: 0, isOver: false } };
    waiting.add(one);
    return one;
  };
  const ended = () => waiting.removeLargest().map(({ name }) => name);
  const [first, second, other, third] = [
    list("first", "maya"),
    list("second", "maya"),
    list("other", "joel"),
    list("third", "ada"),
  ];
  first.reply.unfetched = 40;
  second.reply.unfetched = 50;
  expect(ended()).toEqual([]);
  second.reply.unfetched = 90;
  expect(ended()).toEqual(["second"]);
  other.reply.unfetched = 80;
  third.reply.unfetched = 90;
  expect(ended()).toEqual(["third"]);
  other.reply.unfetched = 99;
  expect(() => list("more", "joel")).toThrow("Too many long lists");
  other.reply.isOver = true;
  list("more", "joel");
});
