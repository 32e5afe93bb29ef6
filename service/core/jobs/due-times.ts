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
  hasNothingDue(id: string): boolean;
  /** Notes when the account's next job is due, or null if it has none. Call it when the file is closed. */
  noteNextDue(id: string, due: string | null): void;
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

interface SavedTime {
  id: string;
  due_at: string;
  /** Describes the account's file and the version of the tables. */
  state: string;
  noted_at: string;
}

const NEVER = "never";

export function openDueTimes({ directory, pathOf, version, now }: Options): DueTimes {
  const nextDue = new Map<string, string>();
  const saved = new Map<string, SavedTime>();
  const unsaved = new Map<string, SavedTime>();
  const all = [nextDue, saved, unsaved];
  let lastLook = "";
  for (const row of directory.all<SavedTime>("SELECT * FROM due_times")) saved.set(row.id, row);

  function stateOf(id: string): string | undefined {
    const path = pathOf(id);
    const { mtimeMs, size } = statSync(path, { throwIfNoEntry: false }) ?? {};
    // The journal beside the file may contain newer jobs.
    const isWhole = !statSync(`${path}-wal`, { throwIfNoEntry: false })?.size;
    return isWhole && size ? `${version} ${mtimeMs} ${size}` : undefined;
  }

  return {
    hasNothingDue(id) {
      const time = now().toISOString();
      // The clock was ahead and has been set back, so these times are wrong.
      if (time < lastLook) for (const map of all) map.clear();
      lastLook = time;
      const former = saved.get(id);
      saved.delete(id);
      if (former && former.noted_at <= time && former.state === stateOf(id)) {
        nextDue.set(id, former.due_at);
      }
      return (nextDue.get(id) ?? "") > time;
    },
    noteNextDue(id, due) {
      const due_at = due ?? NEVER;
      nextDue.set(id, due_at);
      const state = stateOf(id);
      if (state) unsaved.set(id, { id, due_at, state, noted_at: now().toISOString() });
    },
    forget(id) {
      for (const map of all) map.delete(id);
    },
    save() {
      if (unsaved.size === 0) return;
      try {
        directory.transaction(() => {
          for (const { id, due_at, state, noted_at } of unsaved.values()) {
            directory.run(
              "INSERT OR REPLACE INTO due_times (id, due_at, state, noted_at) VALUES (?, ?, ?, ?)",
              id,
              due_at,
              state,
              noted_at,
            );
          }
        });
        unsaved.clear();
      } catch (error) {
        // Not saved, for example because the disk is full. Then the next start only takes longer.
        console.warn("[jobs] When accounts are due could not be kept:", error);
      }
    },
  };
}
