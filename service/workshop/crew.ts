/**
 * Processes that each do one thing at a time, for accounts that take turns. What SQLite or a stranger's file makes a
 * program do can't be told to stop, but a process can be ended without taking anyone along.
 */
import type { ChildProcess } from "node:child_process";
import { setPriority } from "node:os";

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
  /** The process ended in the middle of it. */
  lost(errand: Errand): void;
  /** How many work at a time, and how many of them for one account. */
  most: number;
  mostForOne: number;
  /** Milliseconds. */
  endedUnused: number;
}

export interface Crew<Errand> {
  /** Begins it when it is the account's turn. */
  send(errand: Errand): void;
  /** Answers whether it hadn't begun yet. */
  takeBack(errand: Errand): boolean;
  close(): void;
}

interface Member<Errand> {
  hand: Hand<Errand>;
  errand?: Errand;
  /** Whose data it has in memory. */
  lastAccount?: string;
  timer?: NodeJS.Timeout;
}

export function startCrew<Errand extends { account: string }>(
  options: CrewOptions<Errand>,
): Crew<Errand> {
  const members = new Set<Member<Errand>>();
  const waiting = new Set<Errand>();
  /** The number of each account's last turn. */
  const served = new Map<string, number>();
  let turns = 0;
  let isClosed = false;

  function next(): void {
    for (;;) {
      const busy = [...members].flatMap(({ errand }) => errand ?? []);
      const errand = busy.length < options.most && nextOf(busy);
      if (!errand || isClosed) return;
      waiting.delete(errand);
      const free = [...members].filter((member) => !member.errand);
      begin(free.find((one) => one.lastAccount === errand.account) ?? free[0] ?? hire(), errand);
    }
  }

  /** Of the account with the fewest under way; of equals, the one whose last turn is longest ago. */
  function nextOf(busy: Errand[]): Errand | undefined {
    const underWay = Map.groupBy(busy, ({ account }) => account);
    let first: Errand | undefined;
    let lowest = Number.POSITIVE_INFINITY;
    for (const errand of waiting) {
      const own = underWay.get(errand.account)?.length ?? 0;
      const rank = own * (turns + 1) + (served.get(errand.account) ?? 0);
      if (own === options.mostForOne || rank >= lowest) continue;
      first = errand;
      lowest = rank;
    }
    return first;
  }

  function begin(member: Member<Errand>, errand: Errand): void {
    clearTimeout(member.timer);
    member.errand = errand;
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
    const member: Member<Errand> = { hand };
    members.add(member);
    hand.process.on("error", (error) => console.error("[service]", error));
    hand.process.on("close", () => {
      members.delete(member);
      clearTimeout(member.timer);
      if (member.errand) options.lost(member.errand);
      next();
    });
    // What the service does itself, such as saving, goes first.
    if (hand.process.pid) setPriority(hand.process.pid, 5);
    return member;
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
    takeBack: (errand) => waiting.delete(errand),
    close() {
      isClosed = true;
      for (const errand of waiting) options.lost(errand);
      waiting.clear();
      for (const { hand, timer } of members) {
        clearTimeout(timer);
        hand.process.kill("SIGKILL");
      }
    },
  };
}
