/** What changed here, written to a calendar elsewhere. */

import {
  type Entry,
  type OutsideCalendar,
  tokenFor,
  type Window,
} from "../../providers/calendars.ts";
import { Refusal, refuse } from "../../refusal.ts";
import { type Account, insert, update } from "../../store/account.ts";
import { agreedText, type KnownEvent } from "./coming-in.ts";
import type { Provider } from "./connections.ts";
import { type OwnEntry, ownEntries } from "./entries.ts";

/** Each event is remembered as soon as it is there, so that an end in between doubles none. */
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
  const send = (entry: OwnEntry, run: () => Promise<void>) =>
    run().catch((failure: unknown) => {
      if (!(failure instanceof Refusal) || !Object(failure.details).final) throw failure;
      const what = `“${entry.title.slice(0, 100)}” isn't taken there. All else is up to date.`;
      refused ??= refuse(failure.code, what);
    });

  for (const event of known) {
    const entry = event.entry ? entries.get(event.entry) : undefined;
    if (!entry) {
      if (event.entry) await partWith(account, calendar, event, today);
      continue;
    }
    entries.delete(entry.name);
    if (agreedText(entry) === event.agreed) continue;
    await send(entry, async () => {
      const isTaken = await calendar.change(event.event_id, entry);
      // What can't be changed there, such as somebody else's meeting, keeps its time there.
      const fields = isTaken ? shared(entry) : { agreed: agreedText(entry) };
      account.write((tx) => update(tx, "outside_events", event.id, fields));
    });
  }
  for (const entry of entries.values()) {
    await send(entry, () => addCopy(account, provider, calendar, entry, known));
  }
  if (refused) throw refused;
}

async function addCopy(
  account: Account,
  provider: Provider,
  calendar: OutsideCalendar,
  entry: OwnEntry,
  known: readonly KnownEvent[],
): Promise<void> {
  const token = tokenFor(account.id, entry.name);
  const former = known.find((event) => event.token === token && !event.entry);
  const eventId = former?.event_id ?? (await calendar.create(token, entry));
  if (former) await calendar.change(eventId, entry);
  account.write((tx) => {
    const fields = { ...shared(entry), entry: entry.name, token, fate: null };
    const there = tx.get<{ id: string }>(
      "SELECT id FROM outside_events WHERE provider = ? AND event_id = ?",
      provider,
      eventId,
    );
    if (there) return void update(tx, "outside_events", there.id, fields);
    insert(tx, "outside_events", {
      ...fields,
      provider,
      event_id: eventId,
      start_at: entry.start,
      end_at: entry.end,
      is_busy: Number(entry.isBusy),
      is_organizer: 1,
      guests: 0,
    });
  });
}

/** The entry here is gone, or has no date any more. */
async function partWith(
  account: Account,
  calendar: OutsideCalendar,
  event: KnownEvent,
  today: string,
): Promise<void> {
  const isPast = event.start_at < today;
  const isCopy = event.token !== null;
  const goes = event.fate === "goes" || (isCopy && event.fate !== "stays" && !isPast);
  if (isPast && !event.fate) return;
  if (goes) await calendar.remove(event.event_id);
  account.write((tx) => {
    if (goes) tx.run("DELETE FROM outside_events WHERE id = ?", event.id);
    else update(tx, "outside_events", event.id, { entry: null, fate: "stays" });
  });
}

const shared = (entry: Entry) => ({ agreed: agreedText(entry), title: entry.title });
