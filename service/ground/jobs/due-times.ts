/**
 * When each account has something to do, so that only those are opened to look for it: thousands take minutes. It is kept
 * for the next start, with the state in which the account's file was left; one that has changed since is looked at.
 */
import { statSync } from "node:fs";
import type { Clock } from "../store/account.ts";
import type { Connection } from "../store/sqlite.ts";

export interface DueTimes {
  /** Whether the account has nothing to do now. */
  rests(id: string): boolean;
  /** Until then, or for good. To be called when its file is closed. */
  rest(id: string, until: string | null): void;
  /** It is in use, or gone. */
  forget(id: string): void;
  save(): void;
}

interface Options {
  directory: Connection;
  pathOf(id: string): string;
  /** Changes with the tables: new ones may bring work along, so each account is looked at once. */
  version: string;
  now: Clock;
}

interface Kept {
  id: string;
  due_at: string;
  /** Of the account's file, and of the tables. */
  state: string;
  noted_at: string;
}

const NEVER = "never";

export function openDueTimes({ directory, pathOf, version, now }: Options): DueTimes {
  const until = new Map<string, string>();
  const kept = new Map<string, Kept>();
  const news = new Map<string, Kept>();
  const all = [until, kept, news];
  let lastLook = "";
  for (const one of directory.all<Kept>("SELECT * FROM due_times")) kept.set(one.id, one);

  function stateOf(id: string): string | undefined {
    const path = pathOf(id);
    const { mtimeMs, size } = statSync(path, { throwIfNoEntry: false }) ?? {};
    // What lies beside the file may hold more.
    const isWhole = !statSync(`${path}-wal`, { throwIfNoEntry: false })?.size;
    return isWhole && size ? `${version} ${mtimeMs} ${size}` : undefined;
  }

  return {
    rests(id) {
      const time = now().toISOString();
      // The clock was ahead, so what it said of then holds no more.
      if (time < lastLook) for (const map of all) map.clear();
      lastLook = time;
      const former = kept.get(id);
      kept.delete(id);
      if (former && former.noted_at <= time && former.state === stateOf(id)) {
        until.set(id, former.due_at);
      }
      return (until.get(id) ?? "") > time;
    },
    rest(id, due) {
      const due_at = due ?? NEVER;
      until.set(id, due_at);
      const state = stateOf(id);
      if (state) news.set(id, { id, due_at, state, noted_at: now().toISOString() });
    },
    forget(id) {
      for (const map of all) map.delete(id);
    },
    save() {
      if (news.size === 0) return;
      try {
        directory.transaction(() => {
          for (const { id, due_at, state, noted_at } of news.values()) {
            directory.run(
              "INSERT OR REPLACE INTO due_times (id, due_at, state, noted_at) VALUES (?, ?, ?, ?)",
              id,
              due_at,
              state,
              noted_at,
            );
          }
        });
        news.clear();
      } catch (error) {
        // A full disk, for one. Without them the next start only takes longer.
        console.warn("[jobs] When accounts are due could not be kept:", error);
      }
    },
  };
}
