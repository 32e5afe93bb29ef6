/**
 * Remembers when the next job of each account is due, so that only due accounts are opened: opening thousands takes minutes.
 * The times are also saved for the next start, together with the size and time of the account's file. If the file has changed
 * since, the account is opened and checked.
 */
import { statSync } from "node:fs";
import type { Clock } from "../store/account.ts";
import type { Connection } from "../store/sqlite.ts";

export interface DueTimes {
  /** True if the account has nothing to do now. */
  rests(id: string): boolean;
  /** Notes when the account's next job is due, or null if it has none. Call it when the file is closed. */
  rest(id: string, until: string | null): void;
  /** Call it when the account is in use, or was deleted. */
  forget(id: string): void;
  save(): void;
}

interface Options {
  directory: Connection;
  pathOf(id: string): string;
  /** The version of the tables. When it changes, each account is checked once, because migrations may add jobs. */
  version: string;
  now: Clock;
}

interface Kept {
  id: string;
  due_at: string;
  /** Describes the account's file and the version of the tables. */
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
  for (const row of directory.all<Kept>("SELECT * FROM due_times")) kept.set(row.id, row);

  function stateOf(id: string): string | undefined {
    const path = pathOf(id);
    const { mtimeMs, size } = statSync(path, { throwIfNoEntry: false }) ?? {};
    // The journal beside the file may contain newer jobs.
    const isWhole = !statSync(`${path}-wal`, { throwIfNoEntry: false })?.size;
    return isWhole && size ? `${version} ${mtimeMs} ${size}` : undefined;
  }

  return {
    rests(id) {
      const time = now().toISOString();
      // The clock was ahead and has been set back, so these times are wrong.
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
        // Not saved, for example because the disk is full. Then the next start only takes longer.
        console.warn("[jobs] When accounts are due could not be kept:", error);
      }
    },
  };
}
