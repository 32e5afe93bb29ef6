/** Finds people in the user's emails who aren't contacts yet. */
import { z } from "zod";
import type { EmailPeopleList, EmailPerson } from "../../domain/api/email.ts";
import type { App } from "../core/area.ts";
import { readBody, text } from "../core/http/read.ts";
import { mapWithPauses } from "../core/store/chunks.ts";
import type { Db } from "../core/store/sqlite.ts";
import { ownAddresses } from "./mailboxes.ts";
import { AUTOMATIC_SENDER, linkOldEmails } from "./partner.ts";

const MAX_PEOPLE = 500;

export function peopleRoutes(app: App): void {
  app.get("/import/email-people", async (c) => c.json(await emailPeople(c.var.account)));

  app.post("/import/email-people/link", async (c) => {
    const { emails } = await readBody(c, z.object({ emails: z.array(text(320)).max(MAX_PEOPLE) }));
    return c.json({ linked: await linkOldEmails(c.var.account, emails) });
  });
}

async function emailPeople(db: Db): Promise<EmailPeopleList> {
  const own = ownAddresses(db);
  const people = new Map<string, EmailPerson>();
  const found = await mapWithPauses([SENDERS, RECIPIENTS], (sql) => db.all<EmailPerson>(sql));
  await mapWithPauses(found.flat(), (person) => {
    const { email, name, sent, received } = person;
    if (own.has(email) || AUTOMATIC_SENDER.test(email)) return;
    const same = people.get(email);
    if (!same) return void people.set(email, person);
    same.name = (name ?? "") > (same.name ?? "") ? name : same.name;
    same.sent += sent;
    same.received += received;
  });
  const sorted = [...people.values()].sort(
    (a, b) => b.sent - a.sent || b.received - a.received || (a.email < b.email ? -1 : 1),
  );
  const about = db.get<{ since: string | null; mailboxes: number }>(
    `SELECT (SELECT min(received_at) FROM email_messages WHERE deleted_at IS NULL) AS since,
       (SELECT count(*) FROM email_accounts WHERE deleted_at IS NULL) AS mailboxes`,
  );
  return {
    people: sorted.slice(0, MAX_PEOPLE).map((person) => ({ ...person, name: person.name || null })),
    total: sorted.length,
    since: about?.since ?? null,
    mailboxes: about?.mailboxes ?? 0,
  };
}

/** Returns the people of a query who aren't contacts. It has the columns of `EmailPerson`. */
const unknown = (people: string) => `SELECT * FROM (${people}) p
  WHERE NOT EXISTS (SELECT 1 FROM contacts c WHERE lower(c.email) = p.email AND c.deleted_at IS NULL)`;

// Both read only an index that has all needed columns, because the rows themselves are long.
const SENDERS = unknown(`
  SELECT lower(from_address) AS email, max(from_name) AS name, 0 AS sent, count(*) AS received
  FROM email_messages INDEXED BY email_messages_senders
  WHERE direction = 'inbound' AND deleted_at IS NULL AND from_address <> '' GROUP BY 1`);
const RECIPIENTS = unknown(`
  SELECT lower(json_extract(r.value, '$.email')) AS email, max(json_extract(r.value, '$.name')) AS name,
    sum(emails.n) AS sent, 0 AS received
  FROM (
    SELECT to_json, count(*) AS n FROM email_messages INDEXED BY email_messages_written
    WHERE direction = 'outbound' AND deleted_at IS NULL AND sent_at IS NOT NULL GROUP BY 1
  ) emails CROSS JOIN json_each(emails.to_json) r
  GROUP BY 1`);
