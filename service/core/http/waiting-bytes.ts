/**
 * Limits the memory for requests that wait for a worker and for replies that desktops fetch slowly. Somebody could
 * otherwise request long lists, never fetch them, and fill the memory. If there is too much, the largest ones end.
 */
import { refuse } from "../refusal.ts";
import type { Reply } from "./sql-reply.ts";

export interface Waiting {
  account: string;
  body: Buffer;
  reply: Pick<Reply, "unfetched" | "isOver">;
}

export interface ByteLimits {
  perAccount: number;
  total: number;
}

export interface WaitingBytes<W> {
  add(item: W): void;
  /** Returns the ones that have to end. Call it when replies have grown. */
  removeLargest(): W[];
}

export function waitingBytes<W extends Waiting>(limits: ByteLimits): WaitingBytes<W> {
  const items = new Set<W>();

  function current(): W[] {
    for (const item of items) if (item.reply.isOver) items.delete(item);
    return [...items];
  }

  return {
    add(item) {
      const ofAccount = current().filter(({ account }) => account === item.account);
      if (sum([...ofAccount, item]) > limits.perAccount) throw tooManyLists();
      items.add(item);
    },
    removeLargest() {
      const sorted = current().sort((first, second) => sizeOf(second) - sizeOf(first));
      const removed: W[] = [];
      const removeUntil = (limit: number, largestFirst: W[]) => {
        for (let size = sum(largestFirst); size > limit; ) {
          const largest = largestFirst.shift() as W;
          size -= sizeOf(largest);
          items.delete(largest);
          removed.push(largest);
        }
      };
      for (const ofAccount of Map.groupBy(sorted, ({ account }) => account).values()) {
        removeUntil(limits.perAccount, ofAccount);
      }
      removeUntil(
        limits.total,
        sorted.filter((item) => items.has(item)),
      );
      return removed;
    },
  };
}

export const tooManyLists = () =>
  refuse("RATE_LIMITED", "Too many long lists are under way. Try again in a minute.");

const sizeOf = ({ body, reply }: Waiting) => body.length + reply.unfetched;
const sum = (items: Waiting[]) => items.reduce((total, item) => total + sizeOf(item), 0);
