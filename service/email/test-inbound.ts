/** Stores an email from a test (`http/test-inbound.ts`), as if it came from a mail server. */
import { z } from "zod";
import { saveFile } from "../core/files/store.ts";
import { check } from "../core/http/read.ts";
import { identityByEmail } from "../core/identity/directory.ts";
import { refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import { mailboxById, mailboxes } from "./mailboxes.ts";
import { rawOf } from "./outgoing.ts";
import { readMail } from "./read-mail.ts";
import { storeMessage } from "./store-message.ts";

const testEmail = z.object({
  /** The login of the account, if it isn't the address in `to`. */
  account: z.string().optional(),
  to: z.string(),
  from: z.string().default("Ada Lovelace <ada@far.test>"),
  subject: z.string().default("Hello"),
  text: z.string().optional(),
  html: z.string().optional(),
  in_reply_to: z.string().optional(),
  /** The whole raw message. The other fields are ignored then. */
  raw: z.string().optional(),
  received_at: z.string().optional(),
});

export async function receiveTestEmail(
  service: Service,
  request: Record<string, unknown>,
): Promise<object> {
  const {
    account: login,
    raw,
    in_reply_to: inReplyTo,
    received_at,
    ...mail
  } = check(testEmail, request, "INVALID_BODY");
  const owner = identityByEmail(service.directory, login ?? mail.to);
  if (!owner) throw refuse("NOT_FOUND", `Nobody signs in as ${login ?? mail.to}.`);
  const account = service.account(owner.id);
  const mailbox =
    mailboxes(account).find(({ email_address }) => email_address === mail.to) ??
    mailboxById(account);

  const references = inReplyTo ? [inReplyTo] : [];
  const received = await readMail(
    raw ? Buffer.from(raw) : await rawOf({ ...mail, inReplyTo, references }),
  );
  const files = await Promise.all(
    received.attachments.map(({ content }) => (content ? saveFile(account, content) : null)),
  );
  const id = account.write((tx) =>
    storeMessage(
      tx,
      {
        account_id: mailbox.id,
        direction: "inbound",
        isOwn: false,
        folder: "inbox",
        position: null,
        isSeen: false,
        receivedAt: received_at ?? tx.now,
        isNew: true,
        mail: received,
      },
      files,
    ),
  );
  return { inserted: id ? 1 : 0, message_id: received.headerId };
}
