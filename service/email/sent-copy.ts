/** Saves a copy of a sent email in the server's folder of sent emails, unless the provider has done it. */
import type { JobHandler } from "../core/jobs/jobs.ts";
import { mailboxes } from "./mailboxes.ts";
import { mailOf, outgoingById, rawOf } from "./outgoing.ts";
import { withMailServer } from "./sign-in.ts";

/** After that there is no copy on the server, but the email is still stored here. */
const MAX_TRIES = 8;

export const copyJob: JobHandler<{ id: string }> = {
  async run({ service, account, payload: { id }, job }) {
    const message = outgoingById(account, id);
    const mailbox = mailboxes(account).find((candidate) => candidate.id === message?.account_id);
    if (!message || !mailbox || job.tries > MAX_TRIES) return;
    // The copy isn't tracked, because the user's own programs would count as readers.
    const mail = mailOf(service, account, { ...message, track_opens: 0 });
    const raw = await rawOf(mail);
    await withMailServer(service, account, mailbox, async (client) => {
      const list = await client.list();
      const sent = list.find(({ specialUse }) => specialUse === "\\Sent")?.path;
      if (!sent) return;
      const lock = await client.getMailboxLock(sent, { readOnly: true });
      try {
        const names = ["message-id", "x-microsoft-original-message-id"];
        const or = names.map((name) => ({ header: { [name]: message.header_id } }));
        const copies = await client.search({ or });
        if (!copies) throw new Error("The mail server doesn't tell whether it has a copy.");
        if (copies.length > 0) return;
      } finally {
        lock.release();
      }
      await client.append(sent, raw, ["\\Seen"], new Date(message.sent_at ?? account.now()));
    });
  },
};
