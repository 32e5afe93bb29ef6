/** The requests for mailboxes and their sender addresses. */
import { z } from "zod";
import type {
  FetchReply,
  LastUsedReply,
  MailboxesReply,
  SendAsRecord,
  SendAsReply,
} from "../../domain/api/email.ts";
import type { App } from "../core/area.ts";
import { emailAddress, readBody, readQuery, text } from "../core/http/read.ts";
import { withBefore } from "../core/records/changes.ts";
import type { Service } from "../core/service.ts";
import type { Db } from "../core/store/sqlite.ts";
import {
  connectMailbox,
  disconnectMailbox,
  mailboxById,
  mailboxes,
  secretOf,
  setSignature,
} from "./mailboxes.ts";
import { headerLine } from "./request-schemas.ts";
import { PARTNER } from "./schema.ts";
import { startSyncing, syncMailbox } from "./sync.ts";
import { canTrack } from "./tracking.ts";

const host = text(255).trim().min(1, "is missing");
const port = z.number().int().min(1).max(65_535);

const mailbox = z.object({
  email_address: emailAddress,
  display_name: headerLine(200)
    .nullish()
    .transform((name) => name?.trim() || null),
  imap_host: host,
  imap_port: port,
  imap_secure: z.boolean(),
  smtp_host: host,
  smtp_port: port,
  smtp_secure: z.boolean(),
  username: text(320),
  password: text(2_000).min(1, "is missing"),
});

const signature = z.object({
  signature_html: text(100_000).nullish(),
  signature_text: text(100_000).nullish(),
});

export function mailboxRoutes(app: App, service: Service): void {
  app.get("/email-accounts", (c) => {
    const { account } = c.var;
    const accounts = mailboxes(account).map((mailbox) => ({
      ...mailbox,
      has_smtp_password: secretOf(account, service.secrets, mailbox) !== null,
      can_track: canTrack(service),
    }));
    return c.json({ accounts } satisfies MailboxesReply);
  });

  app.post("/email-accounts", async (c) => {
    const { password, ...fields } = await readBody(c, mailbox);
    const id = c.var.account.write((tx) => {
      const connected = connectMailbox(tx, service.secrets, fields, { password });
      startSyncing(tx, connected);
      return connected;
    });
    return c.json({ id }, 201);
  });

  app.get("/email-accounts/last-used", (c) => {
    const person = readQuery(c, z.object({ contact_id: text(100), email: text(2_000) }).partial());
    return c.json({ account_id: lastUsed(c.var.account, person) } satisfies LastUsedReply);
  });

  app.patch("/email-accounts/:id", async (c) => {
    const body = await readBody(c, withBefore(signature));
    c.var.account.write((tx) => setSignature(tx, c.req.param("id"), body));
    return c.json({ ok: true });
  });

  app.delete("/email-accounts/:id", (c) => {
    c.var.account.write((tx) => disconnectMailbox(tx, c.req.param("id")));
    return c.json({ ok: true });
  });

  app.post("/email-accounts/:id/fetch-inbound", async (c) => {
    const { account } = c.var;
    const mailbox = mailboxById(account, c.req.param("id"));
    // Emails never use the last of the disk, also if the user asks for them, because strangers may send many.
    const { inserted } = await syncMailbox(service, service.account(account.id), mailbox);
    return c.json({ inserted } satisfies FetchReply);
  });

  app.get("/email-send-as", (c) => {
    const aliases = c.var.account.all<SendAsRecord>(
      `SELECT s.id, s.account_id, s.email_address, s.display_name FROM email_send_as s
       JOIN email_accounts a ON a.id = s.account_id AND a.deleted_at IS NULL
       WHERE s.deleted_at IS NULL ORDER BY lower(s.email_address)`,
    );
    return c.json({ aliases } satisfies SendAsReply);
  });
}

/** Returns the mailbox from which somebody was last written to, if it is still connected. */
function lastUsed(db: Db, { contact_id, email }: { contact_id?: string; email?: string }) {
  const address = /<([^<>]+)>/.exec(email ?? "")?.[1] ?? email?.split(",")[0]?.trim();
  const found = db.get<{ account_id: string }>(
    `SELECT m.account_id FROM email_messages m
     JOIN email_accounts a ON a.id = m.account_id AND a.deleted_at IS NULL
     WHERE m.direction = 'outbound' AND m.folder IN ('sent', 'archive') AND m.deleted_at IS NULL
       AND (m.contact_id = ?1 OR ${PARTNER} = lower(?2))
     ORDER BY m.received_at DESC LIMIT 1`,
    contact_id,
    address,
  );
  return found?.account_id ?? null;
}
