/**
 * An account has one timer. If a colleague starts theirs, this stops the one that was started on this computer, and its
 * user has to know. Nobody else does, because those who start one task after the other stop their own timers all day.
 */
import { toast } from "sonner";
import type { TimeEntry } from "../../domain/api/time.ts";
import { thisSession, whenSessionEnds } from "../api/this-session.ts";
import { timeEntries } from "../api/time-entries.ts";
import { timeEntryCustomerLabel } from "../ui/durations.ts";

/** Stored, because the timer runs on while the program is closed. */
const OWN_TIMER = "hv.ownTimer";

export const isOwnTimer = ({ id }: TimeEntry): boolean => localStorage.getItem(OWN_TIMER) === id;

export const keepOwnTimer = ({ id }: TimeEntry): void => localStorage.setItem(OWN_TIMER, id);

const forgetOwnTimer = () => localStorage.removeItem(OWN_TIMER);
whenSessionEnds(forgetOwnTimer);

/** A timer starts at the moment at which it stops another. Durations are rounded to seconds. */
const SAME_MOMENT_MS = 1_000;

export async function warnIfStopped(running: TimeEntry | null): Promise<void> {
  const ownId = localStorage.getItem(OWN_TIMER);
  if (!ownId || ownId === running?.id) return;
  const current = thisSession();
  // The colleague's timer may have ended already.
  const latest = await timeEntries.list({ limit: 100 }).catch(() => undefined);
  // Another refresh may have told the user meanwhile.
  if (!latest || !current() || localStorage.getItem(OWN_TIMER) !== ownId) return;
  forgetOwnTimer();
  const own = latest.entries.find(({ id }) => id === ownId);
  if (!own) return;
  const stoppedAt = Date.parse(own.started_at) + own.duration_sec * 1000;
  const next = latest.entries.find(
    ({ id, started_at }) =>
      id !== ownId && Math.abs(Date.parse(started_at) - stoppedAt) <= SAME_MOMENT_MS,
  );
  if (!next) return;
  const message = `Your timer “${nameOf(own)}” was stopped and saved, because “${nameOf(next)}” was started on another computer.`;
  toast.warning(message, {
    description: "All who share these records have one timer together.",
    duration: Number.POSITIVE_INFINITY,
    closeButton: true,
  });
}

const nameOf = (entry: TimeEntry) => entry.description || timeEntryCustomerLabel(entry);
