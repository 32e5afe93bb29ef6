/** Finds people in the user's emails who aren't contacts yet. */
import { z } from "zod";
import type { EmailPeopleList, EmailPerson } from "../../domain/api/email.ts";
import type { App } from "../core/area.ts";
import { readBody, text } from "../core/http/read.ts";
import type { Db } from "../core/store/sqlite.ts";
import { ownAddresses } from "./mailboxes.ts";
import { AUTOMATIC_SENDER, linkOldEmails } from "./partner.ts";

const MAX_PEOPLE = 500;

export function peopleRoutes(app: App): void {
  app.get("/import/email-people", (c) => c.json(emailPeople(c.var.account)));

  app.post("/import/email-people/link", async (c) => {
    const { emails } = await readBody(c, z.object({ emails: z.array(text(320)).max(MAX_PEOPLE) }));
    return c.json({ linked: await linkOldEmails(c.var.account, emails) });
  });
}

function emailPeople(db: Db): EmailPeopleList {
  const own = ownAddresses(db);
  const found = db
    .all<EmailPerson>(
      // Each half reads only an index that has all needed columns, because the rows themselves are long.
      `WITH met AS (
         SELECT lower(from_address) AS email, max(from_name) AS name, 0 AS sent, count(*) AS received
         FROM email_messages INDEXED BY email_messages_senders
         WHERE direction = 'inbound' AND deleted_at IS NULL AND from_address <> '' GROUP BY 1
         UNION ALL
         SELECT lower(json_extract(p.value, '$.email')), json_extract(p.value, '$.name'), 1, 0
         FROM email_messages m INDEXED BY email_messages_written CROSS JOIN json_each(m.to_json) p
         WHERE m.direction = 'outbound' AND m.deleted_at IS NULL AND m.sent_at IS NOT NULL)
       SELECT email, max(name) AS name, sum(sent) AS sent, sum(received) AS received FROM met
       GROUP BY email
       HAVING NOT EXISTS (SELECT 1 FROM contacts c WHERE lower(c.email) = met.email AND c.deleted_at IS NULL)
       ORDER BY sent DESC, received DESC, email`,
    )
    .filter(({ email }) => !own.has(email) && !AUTOMATIC_SENDER.test(email));
  const about = db.get<{ since: string | null; mailboxes: number }>(
    `SELECT (SELECT min(received_at) FROM email_messages WHERE deleted_at IS NULL) AS since,
       (SELECT count(*) FROM email_accounts WHERE deleted_at IS NULL) AS mailboxes`,
  );
  return {
    people: found.slice(0, MAX_PEOPLE).map((person) => ({ ...person, name: person.name || null })),
    total: found.length,
    since: about?.since ?? null,
    mailboxes: about?.mailboxes ?? 0,
  };
}
