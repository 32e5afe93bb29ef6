/** The do-not-email list: addresses that get no campaigns and bulk emails. */
import { z } from "zod";
import type {
  EmailSuppression,
  SuppressionRemoved,
  SuppressionsAdded,
  SuppressionsReply,
} from "../../domain/api/email.ts";
import { isEmailAddress } from "../../domain/email-text.ts";
import { contactName, optedOut } from "../../domain/rows/sql.ts";
import type { App } from "../core/area.ts";
import { readBody, text } from "../core/http/read.ts";
import { permanentRows } from "../core/records/undo.ts";
import { insert, type Tx } from "../core/store/account.ts";
import { mapWithPauses, writeInChunks } from "../core/store/chunks.ts";
import type { Db } from "../core/store/sqlite.ts";
import { isSuppressed, SUPPRESSED_ADDRESSES, unsubscribe } from "../sending/do-not-contact.ts";

type Source = "manual" | "imported" | "unsubscribed" | "bounced";

const additions = z.object({
  emails: z.array(text(1_000)).max(50_000, "holds more than 50,000 addresses"),
  source: z.enum(["manual", "imported", "unsubscribed"]).default("manual"),
});

export function suppressionRoutes(app: App): void {
  app.get("/email-suppressions", async (c) =>
    c.json({ suppressions: await suppressions(c.var.account) } satisfies SuppressionsReply),
  );

  app.post("/email-suppressions", async (c) => {
    const { emails, source } = await readBody(c, additions);
    const valid = new Set<string>();
    const invalid: string[] = [];
    await mapWithPauses(emails, (typed) => {
      // Other programs export addresses in quotes or angle brackets.
      const email = /[^\s<"'](.*[^\s>"'])?/s.exec(typed)?.[0];
      if (!email) return;
      if (isEmailAddress(email)) valid.add(email.toLowerCase());
      else invalid.push(email);
    });
    // A typed list may be of addresses that don't work any more, and its people have refused nothing.
    const areRefusals = source !== "manual" || valid.size === 1;
    await writeInChunks(c.var.account, [...valid], (tx, some) => {
      for (const email of some) suppress(tx, email, source);
      if (areRefusals) unsubscribeContacts(tx, some, source === "unsubscribed");
    });
    const [only] = source === "manual" && valid.size === 1 ? valid : [];
    const added = valid.size === 1 ? "1 address added." : `${valid.size} addresses added.`;
    const faulty = invalid.length > 0 ? ` ${invalid.length} could not be read.` : "";
    return c.json({
      invalid,
      message: added + faulty,
      bounced_contact: only ? subscribedContact(c.var.account, only) : undefined,
    } satisfies SuppressionsAdded);
  });

  app.delete("/email-suppressions/:email", (c) => {
    const email = c.req.param("email").toLowerCase();
    c.var.account.write((tx) => allow(tx, email));
    const still_bounced = isSuppressed(c.var.account, email);
    const message = still_bounced
      ? `${email} is still listed, because its contact has the tag "bounced". Remove the tag once the address is fixed.`
      : `${email} removed.`;
    return c.json({ still_bounced, message } satisfies SuppressionRemoved);
  });
}

async function suppressions(db: Db): Promise<EmailSuppression[]> {
  const rows = db.all<{ email: string; source: Source; since: string | null }>(
    // If there are several reasons, "unsubscribed" comes first, because the person has asked for it. That a contact is
    // unsubscribed may only follow from the list.
    `SELECT * FROM (${SUPPRESSED_ADDRESSES})
     ORDER BY email, source = 'bounced', by_contact, source = 'unsubscribed' DESC, since`,
  );
  return mapWithPauses(
    Map.groupBy(rows, (row) => row.email),
    ([email, reasons]) => {
      const [{ source, since }] = reasons as [(typeof rows)[number]];
      const contact = db.get<{ name: string | null }>(
        `SELECT nullif(${contactName("c")}, '') AS name FROM contacts c
       WHERE lower(c.email) = ? AND c.deleted_at IS NULL ORDER BY c.created_at, c.id LIMIT 1`,
        email,
      );
      // If the reason is a tag of the contact, the entry can't be removed here.
      const removable = !reasons.some(
        (reason) => reason.source === "bounced" && reason.since === null,
      );
      return { email, contact_name: contact?.name ?? null, source, since, removable };
    },
  );
}

/**
 * Adds an address to the list, unless an earlier reason is enough. "Unsubscribed" is always added, "bounced" only if
 * there is no other reason.
 */
export function suppress(tx: Tx, email: string, source: Source): void {
  const reasons = tx.all<{ id: string; source: Source }>(
    "SELECT id, source FROM email_suppressions WHERE lower(email) = lower(?) AND deleted_at IS NULL",
    email,
  );
  const sufficient = reasons.filter(
    (reason) =>
      reason.source === source ||
      source === "bounced" ||
      (source !== "unsubscribed" && reason.source !== "bounced"),
  );
  if (permanentRows(tx, "email_suppressions", sufficient).length > 0) return;
  insert(tx, "email_suppressions", { email, source });
}

/**
 * Unsubscribes the contacts who have these addresses, so that they also get no campaigns at another address. If an address
 * has bounced, its contacts get them again once it is corrected, unless it is certain that they want none.
 */
function unsubscribeContacts(tx: Tx, emails: string[], isCertain: boolean): void {
  const contacts = tx.all<{ id: string }>(
    `SELECT c.id FROM json_each(?) e
     CROSS JOIN contacts c ON lower(c.email) = e.value AND c.deleted_at IS NULL
     WHERE ?2 OR e.value NOT IN (SELECT email FROM (${SUPPRESSED_ADDRESSES}) WHERE source = 'bounced')`,
    JSON.stringify(emails),
    Number(isCertain),
  );
  for (const { id } of contacts) unsubscribe(tx, id, "email");
}

/** Returns the name or address of a contact with this address who would get campaigns at another one. */
function subscribedContact(db: Db, email: string): string | undefined {
  const contact = db.get<{ name: string }>(
    `SELECT coalesce(nullif(${contactName("c")}, ''), c.email) AS name FROM contacts c
     WHERE lower(c.email) = ? AND c.deleted_at IS NULL AND NOT ${optedOut("c", "email")}`,
    email,
  );
  return contact?.name;
}

function allow(tx: Tx, email: string): void {
  tx.run("DELETE FROM email_suppressions WHERE lower(email) = ?", email);
  tx.run(
    `DELETE FROM campaign_unsubscribes WHERE channel = 'email'
       AND contact_id IN (SELECT id FROM contacts WHERE lower(email) = ?)`,
    email,
  );
}
