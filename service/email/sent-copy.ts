/** Puts a copy of what was sent into the folder for that on the mail server, unless the provider has done it. */
import type { JobHandler } from "../ground/jobs/jobs.ts";
import { accessTo } from "./access.ts";
import { mailboxes } from "./mailboxes.ts";
import { mailOf, outgoingById, rawOf } from "./outgoing.ts";

/** Without a copy the message is still here. */
const MOST_TRIES = 8;

export const copyJob: JobHandler<{ id: string }> = {
  async run({ service, account, payload: { id }, job }) {
    const message = outgoingById(account, id);
    const mailbox = mailboxes(account).find((one) => one.id === message?.account_id);
    if (!message || !mailbox || job.tries > MOST_TRIES) return;
    // What is tracked is tracked for the recipient, not for the user's own other programs.
    const mail = mailOf(service, account, { ...message, track_opens: 0 });
    const raw = await rawOf(mail);
    await accessTo(service, account, mailbox, async (client) => {
      const list = await client.list();
      const sent = list.find(({ specialUse }) => specialUse === "\\Sent")?.path;
      if (!sent) return;
      const lock = await client.getMailboxLock(sent, { readOnly: true });
      try {
        const names = ["message-id", "x-microsoft-original-message-id"];
        const or = names.map((name) => ({ header: { [name]: message.header_id } }));
        const known = await client.search({ or });
        if (!known) throw new Error("The mail server doesn't tell whether it has a copy.");
        if (known.length > 0) return;
      } finally {
        lock.release();
      }
      await client.append(sent, raw, ["\\Seen"], new Date(message.sent_at ?? account.now()));
    });
  },
};
