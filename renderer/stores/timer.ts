/** The account's running timer. There is at most one. */
import { useEffect, useReducer } from "react";
import { toast } from "sonner";
import { create } from "zustand";
import type { TimeEntry, TimeEntryFields } from "../../domain/api/time.ts";
import { resetWithSession, thisSession } from "../api/this-session.ts";
import { timeEntries } from "../api/time-entries.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { usePoll } from "../ui/use-poll.ts";
import { useReturn } from "../ui/use-return.ts";
import { isOwnTimer, keepOwnTimer, warnIfStopped } from "./own-timer.ts";

interface TimerState {
  running: TimeEntry | null;
  loaded: boolean;
  /** A start or stop is in progress. */
  busy: boolean;
  /** Increases with every change, so that lists of entries reload. */
  version: number;
  refresh: () => Promise<void>;
  /** Returns the new entry. After an error, shows it and returns null. */
  start: (fields?: TimeEntryFields) => Promise<TimeEntry | null>;
  stop: () => Promise<TimeEntry | null>;
  /** Says whether the time in which the computer wasn't used was work. */
  answerAway: (wasWork: boolean) => Promise<void>;
  /** Call after changing an entry without this store. */
  touch: () => void;
}

export const useTimerStore = create<TimerState>()((set, get) => {
  /** Runs a start or stop, and shows the timer that is running afterwards. */
  async function change<T>(
    work: () => Promise<T>,
    next: (reply: T) => TimeEntry | null,
    failed: string,
  ) {
    const current = thisSession();
    set({ busy: true });
    try {
      const reply = await work();
      if (!current()) return null;
      set({ running: next(reply), version: get().version + 1 });
      return reply;
    } catch (failure) {
      if (current()) toast.error(cleanErrorMessage(failure, failed));
      return null;
    } finally {
      if (current()) set({ busy: false });
    }
  }

  /** Reloads first, because after a night the window may not know yet that the user was away. */
  async function mustDecideAboutAway(): Promise<boolean> {
    if (get().running) await get().refresh();
    const isAway = Boolean(get().running?.away);
    if (isAway) toast("First say whether the hours away were work. It asks beside the timer.");
    return isAway;
  }

  return {
    running: null,
    loaded: false,
    busy: false,
    version: 0,

    async refresh() {
      const current = thisSession();
      const { version } = get();
      const read = await timeEntries.running().catch(() => undefined);
      if (!current()) return;
      // Ignore a reply from before a start or stop.
      const isFresh = read !== undefined && get().version === version && !get().busy;
      if (isFresh && get().loaded && read?.id !== get().running?.id) get().touch();
      set({ ...(isFresh && { running: read }), loaded: true });
      if (isFresh) await warnIfStopped(read);
    },
    async start(fields = {}) {
      if ((await mustDecideAboutAway()) || get().busy) return null;
      const start = () => timeEntries.start(fields);
      const reply = await change(start, ({ running }) => running, "Could not start the timer");
      if (reply) keepOwnTimer(reply.running);
      if (reply?.stopped) toast("Previous timer stopped and saved.");
      return reply?.running ?? null;
    },
    async stop() {
      const { running } = get();
      if (!running || (await mustDecideAboutAway()) || get().busy) return null;
      const stop = () => timeEntries.stop(running.id);
      const reply = await change(stop, (now) => now.running ?? null, "Could not stop the timer");
      if (reply && !reply.stopped) toast("This timer had ended already.");
      return reply?.stopped ?? null;
    },
    async answerAway(wasWork) {
      const { running } = get();
      if (!running) return;
      const answer = () => timeEntries.away(running.id, wasWork);
      const now = await change(answer, (now) => now, "Could not save your answer");
      // After hours that were no work, the timer runs on with a new id.
      if (now && isOwnTimer(running)) keepOwnTimer(now);
    },
    touch: () => set(({ version }) => ({ version: version + 1 })),
  };
});
resetWithSession(useTimerStore);

/** Keeps the timer up to date if it is started or stopped elsewhere. */
export function useTimerRefresh(): void {
  const refresh = () => void useTimerStore.getState().refresh();
  useEffect(refresh, []);
  // Other lists on the page reload at the same moment.
  useReturn(usePoll(refresh, 60_000));
}

/** Renders the component every second while `on`. */
export function useSecondTick(on: boolean): void {
  const [, tick] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    if (!on) return;
    const timer = setInterval(tick, 1000);
    return () => clearInterval(timer);
  }, [on]);
}
