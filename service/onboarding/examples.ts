/** Creates example records that look like a month in a small shop. */
import { createCompany } from "../companies/companies.ts";
import { createContact } from "../contacts/contacts.ts";
import { accountZone } from "../core/settings/zone.ts";
import type { Tx } from "../core/store/account.ts";
import { asOf, withoutEvents } from "../core/store/acting.ts";
import { createDeal, updateDeal } from "../deals/deals.ts";
import { pipelines, stagesOf } from "../deals/stages.ts";
import { createNote } from "../tasks/notes.ts";
import { createTask, updateTask } from "../tasks/tasks.ts";

/** Returns the ids of the new records by table. */
export function createExamples(tx: Tx) {
  const now = Temporal.Instant.from(tx.now).toZonedDateTimeISO(accountZone(tx));
  /**
   * Returns a transaction that writes as if on that day. It starts no workflows or webhooks, because these are for real
   * people.
   */
  const onDay = (days: number, hour: number, minute = 0): Tx => {
    const then = now.subtract({ days }).withPlainTime({ hour, minute });
    return withoutEvents(asOf(tx, iso(then)));
  };
  const statuses = tx.all<{ id: string }>(
    "SELECT id FROM contact_statuses WHERE deleted_at IS NULL ORDER BY position",
  );
  const stages = stagesOf(tx, pipelines(tx)[0]?.id ?? "");
  const [, second] = stages.filter((stage) => !stage.is_won && !stage.is_lost);
  const won = stages.find((stage) => stage.is_won);

  const bakery = createCompany(onDay(29, 9, 40), {
    name: "Harbor Street Bakery",
    industry: "Food and drink",
    city: "Portland",
    website: "https://harborstreet.example",
  });
  let people = 0;
  const addContact = (then: Tx, first_name: string, last_name: string, status: number, more = {}) =>
    createContact(then, {
      first_name,
      last_name,
      email: `${first_name.toLowerCase()}@example.com`,
      // These phone numbers belong to nobody.
      phone: `+1503555010${++people}`,
      city: "Portland",
      source: "Example data",
      ...(statuses[status] && { status_id: statuses[status].id }),
      ...more,
    });
  const elena = addContact(onDay(29, 9, 45), "Elena", "Marsh", 1, {
    position: "Owner",
    company_id: bakery.id,
  });
  const amara = addContact(onDay(22, 14, 10), "Amara", "Osei", 2, { position: "Architect" });
  const theo = addContact(onDay(12, 11, 30), "Theo", "Lindqvist", 0, { position: "Photographer" });
  const jonas = addContact(onDay(3, 16, 20), "Jonas", "Weber", 0);

  const sign = createDeal(onDay(26, 10), {
    title: "New shop sign",
    value_cents: 240_000,
    contact_id: elena.id,
    company_id: bakery.id,
  });
  const website = createDeal(onDay(11, 9, 15), {
    title: "New portfolio website",
    value_cents: 320_000,
    contact_id: theo.id,
  });
  const catering = createDeal(onDay(2, 13, 5), {
    title: "Catering for the summer fair",
    value_cents: 180_000,
    contact_id: elena.id,
    company_id: bakery.id,
  });
  if (second) updateDeal(onDay(6, 15, 30), website.id, { stage_id: second.id });
  if (won) updateDeal(onDay(4, 11, 45), sign.id, { stage_id: won.id });

  const notes = [
    createNote(onDay(21, 10, 20), {
      contact_id: amara.id,
      body: "Moved to the new office on Alder Street. Sends people our way.",
    }),
    createNote(onDay(2, 13, 10), {
      contact_id: elena.id,
      body: "Best reached in the morning. Wants a quote for 80 people.",
    }),
  ];

  const measured = createTask(onDay(9, 9), {
    title: "Measure the shop front",
    due_at: onDay(8, 9).now,
    contact_id: elena.id,
  });
  updateTask(onDay(8, 10, 30), measured.id, { is_done: true });
  const yesterday = onDay(1, 17);
  const tasks = [
    measured,
    createTask(yesterday, {
      title: "Call Elena about the summer fair",
      // Midnight means the whole day, so the home screen shows a task for today.
      due_at: iso(now.startOfDay()),
      contact_id: elena.id,
    }),
    createTask(yesterday, {
      title: "Send Theo the first draft",
      due_at: iso(laterToday(now)),
      contact_id: theo.id,
    }),
  ];

  const idsOf = (records: { id: string }[]) => records.map(({ id }) => id);
  return {
    notes: idsOf(notes),
    tasks: idsOf(tasks),
    deals: idsOf([sign, website, catering]),
    contacts: idsOf([elena, amara, theo, jonas]),
    companies: [bakery.id],
  };
}

/** In two hours, or tomorrow morning if it is evening. */
function laterToday(now: Temporal.ZonedDateTime): Temporal.ZonedDateTime {
  const hour = now.hour + 2;
  return hour < 20 ? now.withPlainTime({ hour }) : now.add({ days: 1 }).withPlainTime({ hour: 10 });
}

const iso = (time: Temporal.ZonedDateTime) => new Date(time.epochMilliseconds).toISOString();
