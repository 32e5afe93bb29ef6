/**
 * Tells the receptionist who is calling. She also answers while this service is off, so the people are in a private
 * file next to the function at Twilio. It is uploaded once a day, and when something urgent has changed.
 */
import { phoneKey } from "../../domain/phone.ts";
import { contactName } from "../../domain/rows/sql.ts";
import { foldText } from "../../domain/text.ts";
import { zonedTimeToInstant } from "../../domain/zones.ts";
import { accountDay, accountZone } from "../core/settings/zone.ts";
import type { Account } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import type { KnownPeople } from "../phone/answering/function.ts";
import { isAnswering } from "./agent/readiness.ts";

/** The contacts that were changed last. */
const MAX_PEOPLE = 2_000;

/** Returns the beginning of the file's name, which changes every day. Undefined while she answers no calls. */
export const peopleFileStart = (account: Account): string | undefined =>
  isAnswering(account) ? `people-${accountDay(account)}-` : undefined;

const DAYS_AHEAD = 4;

/**
 * Returns the next days' appointments and the number of deleted contacts as text. If it has changed, the file is
 * uploaded without waiting for the next day.
 */
export function urgentDetails(db: Account): string {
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
  const deleted = db.get(
    "SELECT count(*), max(deleted_at) FROM contacts WHERE deleted_at IS NOT NULL",
  );
  return JSON.stringify([appointments, deleted]);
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

const latest = (column: string, table: string, time: string) =>
  `(SELECT substr(${column}, 1, 300) FROM ${table}
    WHERE contact_id = p.id AND deleted_at IS NULL AND ${column} <> '' ORDER BY ${time} DESC LIMIT 1)`;
const titles = (from: string) =>
  `(SELECT group_concat(title, '; ') FROM (
     SELECT title FROM ${from} AND contact_id = p.id AND deleted_at IS NULL LIMIT 3))`;
const next = (column: string) =>
  `(SELECT ${column} FROM tasks WHERE contact_id = p.id AND deleted_at IS NULL AND kind <> 'task' AND due_at > ?1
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
    MAX_PEOPLE,
  );
  const time = new Intl.DateTimeFormat("en-US", {
    dateStyle: "full",
    timeStyle: "short",
    timeZone: accountZone(db),
  });
  const byNumber = new Map<string, [Person, ...Person[]]>();
  for (const person of people) {
    for (const key of [person.phone, person.phone_secondary].map(phoneKey).filter(Boolean)) {
      const others = byNumber.get(key);
      if (!others) byNumber.set(key, [person]);
      else if (!others.some(({ name }) => foldText(name) === foldText(person.name))) {
        others.push(person);
      }
    }
  }
  const entryOf = ([latest, ...others]: [Person, ...Person[]]): KnownPeople[string] =>
    others.length === 0
      ? [latest.name, detailsOf(latest, time)]
      : [[latest, ...others].map(({ name }) => name).join(" or "), ASK_WHO];
  return Object.fromEntries([...byNumber].map(([key, people]) => [key, entryOf(people)]));
}

/** Details about one person of a household aren't for the others. */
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
    .flatMap(([label, fact]) => (fact ? [`${label}: ${fact}`] : []))
    .join("\n");
}
