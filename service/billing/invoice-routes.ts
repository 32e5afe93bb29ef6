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
import { PAYMENT_METHODS } from "../../domain/invoices.ts";
import type { App } from "../area.ts";
import { flag, line, name, readBody, readQuery, text } from "../http/read.ts";
import { faulty } from "../refusal.ts";
import type { Service } from "../service.ts";
import type { Account } from "../store/account.ts";
import { once } from "../store/once.ts";
import {
  creditNoteById,
  creditNotesOf,
  issueCreditNote,
  shownCreditNote,
  voidCreditNote,
} from "./credit-notes.ts";
import { scheduleOf, setSchedule, stopSchedule } from "./daily/repeats.ts";
import { minorOf } from "./documents.ts";
import {
  createInvoice,
  invoiceById,
  issueInvoice,
  removeInvoice,
  shownInvoice,
  updateInvoice,
} from "./invoices.ts";
import { listInvoices } from "./list.ts";
import { sendReceipt } from "./mails/receipts.ts";
import { amount, anyList, date, invoiceBody, rate } from "./payload.ts";
import {
  assertPayable,
  ledgerOf,
  paymentById,
  recordPayment,
  reversePayment,
  shownPayment,
} from "./payments.ts";

const listQuery = anyList.extend({
  status: z.enum(["draft", "issued", "partially_paid", "paid", "void"]).optional(),
  outstanding: flag,
  due_first: flag,
});

const request_id = text(100).optional();

const paymentBody = z.object({
  request_id,
  amount,
  method: z.enum(PAYMENT_METHODS.map(({ value }) => value)),
  reference: line(200),
  // A time counts by its day.
  received_at: text(40)
    .transform((typed) => typed.slice(0, 10))
    .pipe(date),
  send_receipt: z.boolean().default(false),
});

const creditBody = z.object({
  request_id,
  amount,
  tax_ids: z.array(text(20)).max(100).optional(),
  tax_rate: z
    .union([z.literal("").transform(() => null), rate])
    .nullable()
    .default(null),
  reason: name(500),
});

export function invoiceRoutes(app: App, service: Service): void {
  app.get("/invoices", (c) =>
    c.json(listInvoices(c.var.account, readQuery(c, listQuery)) satisfies InvoicesReply),
  );

  app.post("/invoices", async (c) => {
    const body = await readBody(c, invoiceBody);
    const { account } = c.var;
    const { id } = account.write((tx) =>
      once(tx, body.request_id, () => ({ id: createInvoice(tx, body) })),
    );
    return c.json({ invoice: shownInvoice(account, id) } satisfies InvoiceReply, 201);
  });

  app.get("/invoices/:id", (c) => {
    const invoice = shownInvoice(c.var.account, c.req.param("id"));
    return c.json({ invoice } satisfies InvoiceReply);
  });

  app.patch("/invoices/:id", async (c) => {
    const body = await readBody(c, invoiceBody);
    const id = c.req.param("id");
    c.var.account.write((tx) => updateInvoice(tx, id, body));
    return c.json({ invoice: shownInvoice(c.var.account, id) } satisfies InvoiceReply);
  });

  app.post("/invoices/:id/issue", (c) => {
    const id = c.req.param("id");
    c.var.account.write((tx) => issueInvoice(tx, id));
    return c.json({ invoice: shownInvoice(c.var.account, id) } satisfies InvoiceReply);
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
  })
  .refine(({ next_run_date, end_date }) => !end_date || end_date >= next_run_date, {
    path: ["end_date"],
    message: "is before the next invoice",
  });

function scheduleRoutes(app: App): void {
  const replyOf = (account: Account, id: string): InvoiceScheduleReply => ({
    schedule: scheduleOf(account, id),
  });
  app.get("/invoices/:id/recurring", (c) => c.json(replyOf(c.var.account, c.req.param("id"))));
  app.put("/invoices/:id/recurring", async (c) => {
    const body = await readBody(c, scheduleBody);
    c.var.account.write((tx) => setSchedule(tx, c.req.param("id"), body));
    return c.json(replyOf(c.var.account, c.req.param("id")));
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
    const { request_id, send_receipt, ...body } = await readBody(c, paymentBody);
    const { account } = c.var;
    const invoiceId = c.req.param("id");
    const { id } = account.write((tx) =>
      once(tx, request_id, () => {
        assertPayable(tx, invoiceId);
        const { currency } = invoiceById(tx, invoiceId);
        const amount_minor = minorOf(body.amount, currency, "amount");
        if (amount_minor <= 0) throw faulty("amount", "is not above 0");
        const { method, reference, received_at } = body;
        return recordPayment(tx, invoiceId, { method, reference, received_at, amount_minor });
      }),
    );
    const receipt = send_receipt
      ? await sendReceipt(service, account, id)
      : { receipt_number: null, receipt_error: null };
    const payment = { ...shownPayment(paymentById(account, id)), ...receipt };
    return c.json({ payment } satisfies PaymentReply);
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
      once(tx, request_id, () => ({ id: issueCreditNote(tx, c.req.param("id"), body) })),
    );
    const credit_note = shownCreditNote(creditNoteById(account, id));
    return c.json({ credit_note } satisfies CreditNoteReply, 201);
  });

  app.delete("/credit-notes/:id", (c) => {
    c.var.account.write((tx) => voidCreditNote(tx, c.req.param("id")));
    return c.json({ ok: true });
  });
}
