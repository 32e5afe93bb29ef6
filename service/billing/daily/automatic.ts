/** Mails about invoices that go out without anybody pressing a button: those of a schedule, and reminders. */
import { type JobHandler, schedule } from "../../ground/jobs/jobs.ts";
import { Refusal } from "../../ground/refusal.ts";
import type { Actor, Tx } from "../../ground/store/account.ts";
import { actingAs } from "../../ground/store/acting.ts";
import { once } from "../../ground/store/once.ts";
import { shownInvoice } from "../invoices.ts";
import { tellUnsent } from "../mails/noted.ts";
import { prepare } from "../mails/send.ts";
import { letterFor } from "../mails/wording.ts";

interface ToSend {
  id: string;
  by: Actor;
}

export function sendLater(tx: Tx, id: string, by: Actor): void {
  schedule(tx, { kind: "billing.send", key: id, dueAt: tx.now, payload: { id, by } });
}

/** Sends an invoice that its schedule has issued. Where that can't be, the schedule says why. */
export const sendJob: JobHandler<ToSend> = {
  async run({ service, account, payload: { id, by } }) {
    const invoice = shownInvoice(account, id);
    if (invoice.status === "void" || invoice.sent_at) return;
    try {
      const brought = { document: "invoice", id, kind: "document" } as const;
      const about = { table: "invoices", id };
      const letter = { brought, about, ...letterFor(account, "invoice", id) };
      const { write } = await prepare(service, account, letter);
      // The service may end before this job does.
      account.write((tx) =>
        once(tx, `send invoice ${id}`, () => ({ id: write(actingAs(tx, by)) })),
      );
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      const { message } = error;
      account.write((tx) => tellUnsent(tx, by.id, id, message));
    }
  },
};
