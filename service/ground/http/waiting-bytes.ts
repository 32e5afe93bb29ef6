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
  ofOne: number;
  ofAll: number;
}

export interface WaitingBytes<W> {
  /** Throws if the account has too much waiting already. */
  add(one: W): void;
  /** Returns the ones that have to end. Call it when replies have grown. */
  removeLargest(): W[];
}

export function waitingBytes<W extends Waiting>(most: ByteLimits): WaitingBytes<W> {
  const all = new Set<W>();

  function present(): W[] {
    for (const one of all) if (one.reply.isOver) all.delete(one);
    return [...all];
  }

  return {
    add(one) {
      const theirs = present().filter(({ account }) => account === one.account);
      if (sum([...theirs, one]) > most.ofOne) throw tooManyLists();
      all.add(one);
    },
    removeLargest() {
      const here = present().sort((one, other) => sizeOf(other) - sizeOf(one));
      const ended: W[] = [];
      const end = (those: W[], limit: number) => {
        for (let left = sum(those); left > limit; ) {
          const largest = those.shift() as W;
          left -= sizeOf(largest);
          all.delete(largest);
          ended.push(largest);
        }
      };
      for (const theirs of Map.groupBy(here, ({ account }) => account).values()) {
        end(theirs, most.ofOne);
      }
      end(
        here.filter((one) => all.has(one)),
        most.ofAll,
      );
      return ended;
    },
  };
}

export const tooManyLists = () =>
  refuse("RATE_LIMITED", "Too many long lists are under way. Try again in a minute.");

const sizeOf = ({ body, reply }: Waiting) => body.length + reply.unfetched;
const sum = (all: Waiting[]) => all.reduce((total, one) => total + sizeOf(one), 0);
