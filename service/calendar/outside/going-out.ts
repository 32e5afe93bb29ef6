/** What changed here, written to a calendar elsewhere. */

import { type OutsideCalendar, tokenFor, type Window } from "../../ground/providers/calendars.ts";
import { Refusal, refuse } from "../../ground/refusal.ts";
import { type Account, insert, update } from "../../ground/store/account.ts";
import { agreedText } from "./agreed.ts";
import { type KnownEvent, unseenId } from "./coming-in.ts";
import type { Provider } from "./connections.ts";
import { type OwnEntry, ownEntries, storedEntry } from "./entries.ts";

/** What is written is remembered before, so that a lost answer, or an end in between, doubles and undoes nothing. */
export async function sendChanges(
  account: Account,
  provider: Provider,
  calendar: OutsideCalendar,
  { to }: Window,
): Promise<void> {
  // What is over stays as it was there.
  const today = new Date(account.now().getTime() - 86_400_000).toISOString();
  const entries = new Map(ownEntries(account, { from: today, to }).map((one) => [one.name, one]));
  const known = account.all<KnownEvent>(
    "SELECT * FROM outside_events WHERE provider = ? AND (entry IS NOT NULL OR token IS NOT NULL)",
    provider,
  );
  let refused: Refusal | undefined;
  /** One that isn't taken keeps no other back. */
  const send = (entry: OwnEntry, event: KnownEvent) =>
    write(account, calendar, entry, event).catch((failure: unknown) => {
      if (!(failure instanceof Refusal) || !Object(failure.details).final) throw failure;
      const what = `“${entry.title.slice(0, 100)}” isn't taken there. All else is up to date.`;
      refused ??= refuse(failure.code, what);
    });

  for (const event of known) {
    if (!event.entry) continue;
    const entry =
      entries.get(event.entry) ??
      (event.start_at < today ? undefined : storedEntry(account, event.entry));
    if (!entry) {
      await partWith(account, calendar, event, today);
      continue;
    }
    entries.delete(entry.name);
    // An entry that now repeats has another name.
    const isSame = entry.name === event.entry && agreedText(entry) === event.agreed;
    if (event.fate || !isSame) await send(entry, event);
  }
  for (const entry of entries.values()) {
    const token = tokenFor(account.id, entry.name);
    const former = known.find((event) => event.token === token && !event.entry);
    await send(entry, former ?? newCopy(account, provider, entry, token));
  }
  if (refused) throw refused;
}

function newCopy(account: Account, provider: Provider, entry: OwnEntry, token: string): KnownEvent {
  return account.write((tx) => {
    const id = insert(tx, "outside_events", {
      provider,
      event_id: unseenId(token),
      entry: entry.name,
      token,
      title: entry.title,
      start_at: entry.start,
      end_at: entry.end,
      is_busy: Number(entry.isBusy),
      is_organizer: 1,
      guests: 0,
    });
    return tx.get<KnownEvent>("SELECT * FROM outside_events WHERE id = ?", id) as KnownEvent;
  });
}

async function write(
  account: Account,
  calendar: OutsideCalendar,
  entry: OwnEntry,
  event: KnownEvent,
): Promise<void> {
  const { name, title } = entry;
  const agreed = agreedText(entry);
  const note = (fields: Partial<KnownEvent>) =>
    account.write((tx) => update(tx, "outside_events", event.id, fields));
  // It may have been deleted in the meantime, and then keeps its fate.
  note({ entry: name, sent: agreed, ...(event.fate && { fate: null }) });
  if (event.token && event.event_id === unseenId(event.token)) {
    const event_id = await calendar.create(event.token, entry);
    note({ event_id, agreed, sent: null });
    return;
  }
  const isTaken = await calendar.change(event.event_id, entry);
  // What can't be changed there, such as somebody else's meeting, keeps its time there.
  note({ agreed, sent: null, ...(isTaken && { title }) });
}

/** The entry here is gone, or has no date any more. Where the event stays, they belong together again if it comes back. */
async function partWith(
  account: Account,
  calendar: OutsideCalendar,
  event: KnownEvent,
  today: string,
): Promise<void> {
  const isPast = event.start_at < today;
  if (event.fate === "stays" || (isPast && !event.fate)) return;
  const isCopy = event.token !== null;
  const isUnseen = isCopy && event.event_id === unseenId(event.token as string);
  const goes = event.fate === "goes" || isCopy;
  if (goes && !isUnseen) await calendar.remove(event.event_id);
  account.write((tx) => {
    if (goes) tx.run("DELETE FROM outside_events WHERE id = ?", event.id);
    else update(tx, "outside_events", event.id, { fate: "stays" });
  });
}
