/** Emails the invoices that a schedule has issued. */
import { type JobHandler, schedule } from "../../core/jobs/jobs.ts";
import { Refusal } from "../../core/refusal.ts";
import type { Actor, Tx } from "../../core/store/account.ts";
import { actingAs } from "../../core/store/acting.ts";
import { runOnce } from "../../core/store/once.ts";
import { reportUnsent } from "../emails/outcomes.ts";
import { prepareEmail } from "../emails/send.ts";
import { emailTextFor } from "../emails/texts.ts";
import { loadInvoice } from "../invoices.ts";

interface SendPayload {
  id: string;
  by: Actor;
}

export function scheduleSending(tx: Tx, id: string, by: Actor): void {
  schedule(tx, { kind: "billing.send", key: id, dueAt: tx.now, payload: { id, by } });
}

/** If the invoice can't be sent, its schedule shows why. */
export const sendJob: JobHandler<SendPayload> = {
  async run({ service, account, payload: { id, by } }) {
    const invoice = loadInvoice(account, id);
    if (invoice.status === "void" || invoice.sent_at) return;
    try {
      const emailedDocument = { document: "invoice", id, kind: "document" } as const;
      const about = { table: "invoices", id };
      const email = {
        emailedDocument,
        about,
        ...emailTextFor(account, "invoice", id),
      };
      const { write } = await prepareEmail(service, account, email);
      // If the service ends before this job does, the job runs again, and must not send the email twice.
      account.write((tx) =>
        runOnce(tx, `send invoice ${id}`, () => ({ id: write(actingAs(tx, by)) })),
      );
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      const { message } = error;
      account.write((tx) => reportUnsent(tx, by.id, id, message));
    }
  },
};
