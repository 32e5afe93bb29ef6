/**
 * Who is who by their number. The receptionist answers while this service may sleep, so it goes as a file beside the
 * function in the user's Twilio account, which no one else can read: once a day, and when what she tells callers has changed.
 */
import { phoneKey } from "../../domain/phone.ts";
import { contactName } from "../../domain/rows/sql.ts";
import { foldText } from "../../domain/text.ts";
import { zonedTimeToInstant } from "../../domain/zones.ts";
import { accountDay, accountZone } from "../ground/settings/zone.ts";
import type { Account } from "../ground/store/account.ts";
import type { Db } from "../ground/store/sqlite.ts";
import type { KnownPeople } from "../phone/answering/function.ts";
import { isAnswering } from "./agent/readiness.ts";

/** Those with whom there was something most recently. */
const MOST = 2_000;

/** Another one each day; none while she answers nobody. */
export const peopleOfToday = (account: Account): string | undefined =>
  isAnswering(account) ? `people-${accountDay(account)}-` : undefined;

const DAYS_AHEAD = 4;

/** What mustn't wait for the next day: the appointments of these days, and who was deleted. Another text once it changes. */
export function whatIsPressing(db: Account): string {
  const zone = accountZone(db);
  const today = Temporal.PlainDate.from(accountDay(db));
  const time = (day: Temporal.PlainDate) =>
    new Date(zonedTimeToInstant(day.toString(), "00:00", zone)).toISOString();
  const appointments = db.all(
    `SELECT id, contact_id, title, due_at FROM tasks
     WHERE kind <> 'task' AND contact_id IS NOT NULL AND deleted_at IS NULL AND due_at BETWEEN ? AND ? ORDER BY id`,
    time(today),
    time(today.add({ days: DAYS_AHEAD })),
  );
  const gone = db.get(
    "SELECT count(*), max(deleted_at) FROM contacts WHERE deleted_at IS NOT NULL",
  );
  return JSON.stringify([appointments, gone]);
}

interface Person {
  phone: string | null;
  phone_secondary: string | null;
  name: string;
  company: string | null;
  briefing: string | null;
  note: string | null;
  call: string | null;
  jobs: string | null;
  todos: string | null;
  next_at: string | null;
  next_title: string | null;
}

const latest = (what: string, table: string, time: string) =>
  `(SELECT substr(${what}, 1, 300) FROM ${table}
    WHERE contact_id = p.id AND deleted_at IS NULL AND ${what} <> '' ORDER BY ${time} DESC LIMIT 1)`;
const titles = (from: string) =>
  `(SELECT group_concat(title, '; ') FROM (
     SELECT title FROM ${from} AND contact_id = p.id AND deleted_at IS NULL LIMIT 3))`;
const next = (what: string) =>
  `(SELECT ${what} FROM tasks WHERE contact_id = p.id AND deleted_at IS NULL AND kind <> 'task' AND due_at > ?1
    ORDER BY due_at LIMIT 1)`;

export function knownPeople(db: Db, now: Date): KnownPeople {
  const people = db.all<Person>(
    `SELECT p.phone, p.phone_secondary, ${contactName("p")} AS name,
       c.name AS company, p.ilvy_briefing AS briefing, ${latest("body", "notes", "created_at")} AS note,
       ${latest("summary", "ai_calls", "started_at")} AS call, ${titles("deals WHERE 1")} AS jobs,
       ${titles("tasks WHERE kind = 'task' AND completed_at IS NULL")} AS todos,
       ${next("due_at")} AS next_at, ${next("title")} AS next_title
     FROM (SELECT * FROM contacts WHERE deleted_at IS NULL AND phone_digits <> '' ORDER BY updated_at DESC LIMIT ?2) p
     LEFT JOIN companies c ON c.id = p.company_id AND c.deleted_at IS NULL
     WHERE trim(concat(p.first_name, p.last_name)) <> ''`,
    now.toISOString(),
    MOST,
  );
  const time = new Intl.DateTimeFormat("en-US", {
    dateStyle: "full",
    timeStyle: "short",
    timeZone: accountZone(db),
  });
  const byNumber = new Map<string, [Person, ...Person[]]>();
  for (const person of people) {
    for (const key of [person.phone, person.phone_secondary].map(phoneKey).filter(Boolean)) {
      const known = byNumber.get(key);
      if (!known) byNumber.set(key, [person]);
      else if (!known.some(({ name }) => foldText(name) === foldText(person.name))) {
        known.push(person);
      }
    }
  }
  const entryOf = ([latest, ...others]: [Person, ...Person[]]): KnownPeople[string] =>
    others.length === 0
      ? [latest.name, detailsOf(latest, time)]
      : [[latest, ...others].map(({ name }) => name).join(" or "), ASK_WHO];
  return Object.fromEntries([...byNumber].map(([key, known]) => [key, entryOf(known)]));
}

/** What is known of one of a household isn't for the others. */
const ASK_WHO = "They share the number. Ask who is calling.";

function detailsOf(person: Person, time: Intl.DateTimeFormat): string {
  const { company, briefing, next_at, next_title, jobs, todos, call, note } = person;
  const facts = {
    Company: company,
    "To know": briefing,
    "Next appointment": next_at && `${next_title}, ${time.format(new Date(next_at))}`,
    Jobs: jobs,
    "Still to do for them": todos,
    "Last talk with you": call,
    "Last note": note,
  };
  return Object.entries(facts)
    .flatMap(([what, fact]) => (fact ? [`${what}: ${fact}`] : []))
    .join("\n");
}
