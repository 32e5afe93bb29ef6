/**
 * What waits in this process for others: requests for a worker, and replies for desktops on slow lines. Who asks for long
 * lists and never fetches them would else fill the memory of everybody, so it is counted while they grow, and the largest
 * one ends.
 */
import { refuse } from "../refusal.ts";
import type { Reply } from "./sql-reply.ts";

export interface Waiting {
  account: string;
  body: Buffer;
  reply: Pick<Reply, "unfetched" | "isOver">;
}

export interface Most {
  ofOne: number;
  ofAll: number;
}

export interface WaitingBytes<W> {
  /** Refuses where there is too much of its account already. */
  add(one: W): void;
  /** To be called when replies have grown. Answers those that have to end. */
  tooLarge(): W[];
}

export function waitingBytes<W extends Waiting>(most: Most): WaitingBytes<W> {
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
    tooLarge() {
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
