/** The endpoints of invoices, of what was paid on them, and of their credit notes. */
import { z } from "zod";
import {
  type InvoiceReply,
  type InvoiceScheduleReply,
  type InvoicesReply,
  RECURRENCE_FREQUENCIES,
} from "../../domain/api/billing/invoices.ts";
import type {
  CreditNoteReply,
  CreditNotesReply,
  LedgerReply,
  PaymentReply,
} from "../../domain/api/billing/payments.ts";
import type { App } from "../core/area.ts";
import { flag, readBody, readQuery } from "../core/http/read.ts";
import { mergeWithStored, withBefore } from "../core/records/changes.ts";
import { refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import type { Account } from "../core/store/account.ts";
import { runOnce } from "../core/store/once.ts";
import {
  creditNoteById,
  creditNotesOf,
  issueCreditNote,
  toCreditNote,
  voidCreditNote,
} from "./credit-notes.ts";
import { otherRepeats, scheduleOf, setSchedule, stopSchedule } from "./daily/repeats.ts";
import { enteredPayment, enterPayment } from "./entered-payments.ts";
import {
  createInvoice,
  issueInvoice,
  loadInvoice,
  removeInvoice,
  updateInvoice,
} from "./invoices.ts";
import { listInvoices } from "./list.ts";
import { ledgerOf, reversePayment } from "./payments.ts";
import { baseListQuery, creditBody, date, invoiceBody, seenDraft } from "./request-schemas.ts";

const listQuery = baseListQuery.extend({
  status: z.enum(["draft", "issued", "partially_paid", "paid", "void"]).optional(),
  outstanding: flag,
  due_first: flag,
  changed_first: flag,
});

export function invoiceRoutes(app: App, service: Service): void {
  app.get("/invoices", (c) =>
    c.json(listInvoices(c.var.account, readQuery(c, listQuery)) satisfies InvoicesReply),
  );

  app.post("/invoices", async (c) => {
    const body = await readBody(c, invoiceBody);
    const { account } = c.var;
    const { id } = account.write((tx) =>
      runOnce(tx, body.request_id, () => ({ id: createInvoice(tx, body) })),
    );
    return c.json({ invoice: loadInvoice(account, id) } satisfies InvoiceReply, 201);
  });

  app.get("/invoices/:id", (c) => {
    const { account } = c.var;
    const invoice = loadInvoice(account, c.req.param("id"));
    const other_repeats = otherRepeats(account, invoice);
    const reply = other_repeats.length > 0 ? { ...invoice, other_repeats } : invoice;
    return c.json({ invoice: reply } satisfies InvoiceReply);
  });

  app.patch("/invoices/:id", async (c) => {
    const body = await readBody(c, invoiceBody);
    const id = c.req.param("id");
    c.var.account.write((tx) => updateInvoice(tx, id, body));
    return c.json({ invoice: loadInvoice(c.var.account, id) } satisfies InvoiceReply);
  });

  app.post("/invoices/:id/issue", async (c) => {
    const id = c.req.param("id");
    const seen = await readBody(c, seenDraft.extend({ issue_date: date.optional() }));
    c.var.account.write((tx) => issueInvoice(tx, id, seen));
    return c.json({ invoice: loadInvoice(c.var.account, id) } satisfies InvoiceReply);
  });

  app.delete("/invoices/:id", (c) => {
    const { confirm_paid = false } = readQuery(c, z.object({ confirm_paid: flag }));
    c.var.account.write((tx) => removeInvoice(tx, c.req.param("id"), confirm_paid));
    return c.json({ ok: true });
  });

  scheduleRoutes(app);
  paymentRoutes(app, service);
  creditNoteRoutes(app);
}

const scheduleBody = z
  .object({
    frequency: z.enum(RECURRENCE_FREQUENCIES),
    next_run_date: date,
    end_date: date.nullable(),
    auto_send: z.boolean(),
    goes_on: z.boolean().optional(),
  })
  .refine(({ next_run_date, end_date }) => !end_date || end_date >= next_run_date, {
    path: ["end_date"],
    message: "is before the next invoice",
  });

const STOPPED =
  "This invoice no longer repeats: it was stopped meanwhile. Save again to let it repeat as you see it here.";

function scheduleRoutes(app: App): void {
  const replyOf = (account: Account, id: string): InvoiceScheduleReply => ({
    schedule: scheduleOf(account, id),
  });
  app.get("/invoices/:id/recurring", (c) => c.json(replyOf(c.var.account, c.req.param("id"))));
  app.put("/invoices/:id/recurring", async (c) => {
    const { before, goes_on, ...body } = await readBody(c, withBefore(scheduleBody));
    const { account } = c.var;
    const id = c.req.param("id");
    account.write((tx) => {
      const stored = scheduleOf(account, id);
      if (goes_on && !stored) throw refuse("CONFLICT", STOPPED);
      setSchedule(tx, id, stored ? mergeWithStored(stored, { ...body, before }) : body);
    });
    return c.json(replyOf(account, id));
  });
  app.delete("/invoices/:id/recurring", (c) => {
    c.var.account.write((tx) => stopSchedule(tx, c.req.param("id")));
    return c.json({ ok: true });
  });
}

function paymentRoutes(app: App, service: Service): void {
  app.get("/invoices/:id/payments", (c) =>
    c.json(ledgerOf(c.var.account, c.req.param("id")) satisfies LedgerReply),
  );

  app.post("/invoices/:id/payments", async (c) => {
    const body = await readBody(c, enteredPayment);
    const payment = await enterPayment(service, c.var.account, c.req.param("id"), body);
    return c.json({ payment } satisfies PaymentReply, 201);
  });

  app.delete("/invoice-payments/:id", (c) => {
    c.var.account.write((tx) => reversePayment(tx, c.req.param("id")));
    return c.json({ ok: true });
  });
}

function creditNoteRoutes(app: App): void {
  app.get("/invoices/:id/credit-notes", (c) => {
    const credit_notes = creditNotesOf(c.var.account, c.req.param("id"));
    return c.json({ credit_notes } satisfies CreditNotesReply);
  });

  app.post("/invoices/:id/credit-notes", async (c) => {
    const { request_id, ...body } = await readBody(c, creditBody);
    const { account } = c.var;
    const { id } = account.write((tx) =>
      runOnce(tx, request_id, () => ({ id: issueCreditNote(tx, c.req.param("id"), body) })),
    );
    const credit_note = toCreditNote(creditNoteById(account, id));
    return c.json({ credit_note } satisfies CreditNoteReply, 201);
  });

  app.delete("/credit-notes/:id", (c) => {
    c.var.account.write((tx) => voidCreditNote(tx, c.req.param("id")));
    return c.json({ ok: true });
  });
}
