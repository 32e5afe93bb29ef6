/**
 * Processes that each do one thing at a time, for accounts that take turns. What SQLite or a stranger's file makes a
 * program do can't be told to stop, but a process can be ended without taking anyone along.
 */
import type { ChildProcess } from "node:child_process";
import { setPriority } from "node:os";
import { type Refusal, refuse } from "../refusal.ts";

/** One process, as whoever starts it talks to it. */
export interface Hand<Errand> {
  process: ChildProcess;
  begin(errand: Errand): void;
  /** Tells it to end by itself: nothing is left to do. */
  dismiss(): void;
}

export interface CrewOptions<Errand> {
  /** `done` is to be called after each errand, with false when the process isn't fit for another one. */
  hire(done: (isFit?: boolean) => void): Hand<Errand>;
  /** It didn't come to its end. */
  fail(errand: Errand, refusal: Refusal): void;
  /** What to say where its process ended by itself, or by its watchdog. */
  stopped: string;
  /** How many work at a time, and how many of them for one account. */
  most: number;
  mostForOne: number;
  /** Milliseconds that each has for certain, whoever waits. */
  turn: number;
  endedUnused: number;
}

export interface Crew<Errand> {
  /** Begins it when it is the account's turn. */
  send(errand: Errand): void;
  /** Nobody waits for it any more. It doesn't begin, or ends soon. */
  drop(errand: Errand): void;
  /** Resolves when the last process has ended. */
  close(): Promise<void>;
}

interface Member<Errand> {
  hand: Hand<Errand>;
  errand?: Errand;
  since: number;
  /** Whose data it has in memory. */
  lastAccount?: string;
  /** To make room. */
  isEnding?: boolean;
  timer?: NodeJS.Timeout;
}

/** To end a process costs more than to let it finish something short. */
const LEFT_TO_FINISH = 1_000;

export function startCrew<Errand extends { account: string }>(
  options: CrewOptions<Errand>,
): Crew<Errand> {
  const members = new Set<Member<Errand>>();
  const waiting = new Set<Errand>();
  /** The number of each account's last turn. */
  const served = new Map<string, number>();
  let turns = 0;
  let timer: NodeJS.Timeout | undefined;
  let isClosed = false;

  function next(): void {
    clearTimeout(timer);
    while (!isClosed && waiting.size > 0) {
      const busy = [...members].filter(({ errand }) => errand);
      const underWay = Map.groupBy(busy, ({ errand }) => errand?.account);
      const errand = nextOf((account) => underWay.get(account)?.length ?? 0);
      if (!errand) return;
      if (busy.length >= options.most) {
        if (!underWay.has(errand.account)) makeRoom(busy);
        return;
      }
      waiting.delete(errand);
      const free = [...members].filter((member) => !member.errand);
      try {
        begin(free.find((one) => one.lastAccount === errand.account) ?? free[0] ?? hire(), errand);
      } catch (error) {
        // The system has no process left, for one.
        console.error("[service]", error);
        options.fail(errand, notNow());
      }
    }
  }

  /** Of the account with the fewest under way; of equals, the one whose last turn is longest ago. */
  function nextOf(underWay: (account: string) => number): Errand | undefined {
    let first: Errand | undefined;
    let lowest = Number.POSITIVE_INFINITY;
    for (const errand of waiting) {
      const own = underWay(errand.account);
      const rank = own * (turns + 1) + (served.get(errand.account) ?? 0);
      if (own >= options.mostForOne || rank >= lowest) continue;
      first = errand;
      lowest = rank;
    }
    return first;
  }

  /** Whoever has worked longest ends, as soon as its turn is over. */
  function makeRoom(busy: Member<Errand>[]): void {
    if (busy.some(({ isEnding }) => isEnding)) return;
    const longest = busy.reduce((one, other) => (other.since < one.since ? other : one));
    const left = longest.since + options.turn - performance.now();
    if (left > 0) {
      timer = setTimeout(next, left).unref();
      return;
    }
    longest.isEnding = true;
    longest.hand.process.kill("SIGKILL");
  }

  function begin(member: Member<Errand>, errand: Errand): void {
    clearTimeout(member.timer);
    member.errand = errand;
    member.since = performance.now();
    member.lastAccount = errand.account;
    served.set(errand.account, ++turns);
    member.hand.begin(errand);
  }

  function hire(): Member<Errand> {
    const hand = options.hire((isFit = true) => {
      member.errand = undefined;
      clearTimeout(member.timer);
      if (isFit) member.timer = setTimeout(dismiss, options.endedUnused, member).unref();
      else dismiss(member);
      next();
    });
    const member: Member<Errand> = { hand, since: 0 };
    members.add(member);
    hand.process.on("error", (error) => console.error("[service]", error));
    hand.process.on("close", () => {
      members.delete(member);
      clearTimeout(member.timer);
      if (member.errand) options.fail(member.errand, whyItEnded(member));
      next();
    });
    // What the service does itself, such as saving, goes first.
    if (hand.process.pid) setPriority(hand.process.pid, 5);
    return member;
  }

  function whyItEnded({ isEnding, hand }: Member<Errand>): Refusal {
    if (isEnding) return takesLong();
    const hasBegun = hand.process.pid !== undefined && !isClosed;
    return hasBegun ? refuse("STOPPED", options.stopped) : notNow();
  }

  function dismiss(member: Member<Errand>): void {
    members.delete(member);
    member.hand.dismiss();
  }

  return {
    send(errand) {
      waiting.add(errand);
      next();
    },
    drop(errand) {
      if (waiting.delete(errand)) return;
      const member = [...members].find((one) => one.errand === errand);
      if (!member) return;
      member.timer = setTimeout(() => member.hand.process.kill("SIGKILL"), LEFT_TO_FINISH).unref();
    },
    async close() {
      isClosed = true;
      clearTimeout(timer);
      for (const errand of waiting) options.fail(errand, notNow());
      waiting.clear();
      const ended = [...members].map(({ hand, timer }) => {
        clearTimeout(timer);
        hand.process.kill("SIGKILL");
        return new Promise((resolve) => hand.process.once("close", resolve));
      });
      await Promise.all(ended);
    },
  };
}

const takesLong = () =>
  refuse("RATE_LIMITED", "Others are waiting, and this takes long. Try again in a few minutes.");
const notNow = () => refuse("RATE_LIMITED", "The service can't do this just now. Try again.");
