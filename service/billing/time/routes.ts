/** The endpoints that put time entries on drafts, and take them off. */
import { z } from "zod";
import type { InvoiceReply } from "../../../domain/api/billing/invoices.ts";
import type { TimeEntryReply, TimeLine } from "../../../domain/api/time.ts";
import { taxesOfNewLine } from "../../../domain/line-taxes.ts";
import type { App } from "../../core/area.ts";
import { idList, readBody, text } from "../../core/http/read.ts";
import { refuse } from "../../core/refusal.ts";
import type { Tx } from "../../core/store/account.ts";
import { entryById } from "../../time/entries.ts";
import { loadTimeEntry } from "../../time/list.ts";
import { minorOf } from "../documents.ts";
import { changeLines, invoiceById, loadInvoice } from "../invoices.ts";
import { currency } from "../request-schemas.ts";
import { timeLines } from "./billed-time.ts";

const linesBody = z.object({ entry_ids: idList, currency });
const billBody = z.object({ invoice_id: text(100), entry_ids: idList });

export function timeRoutes(app: App): void {
  app.post("/time-entries/lines", async (c) => {
    const { entry_ids, currency } = await readBody(c, linesBody);
    const lines = timeLines(c.var.account, entry_ids, currency);
    return c.json({ lines } satisfies { lines: TimeLine[] });
  });

  app.post("/time-entries/bill", async (c) => {
    const { invoice_id, entry_ids } = await readBody(c, billBody);
    c.var.account.write((tx) => billTime(tx, invoice_id, entry_ids));
    return c.json({ invoice: loadInvoice(c.var.account, invoice_id) } satisfies InvoiceReply);
  });

  app.post("/time-entries/:id/unbill", (c) => {
    const id = c.req.param("id");
    c.var.account.write((tx) => unbillTime(tx, id));
    return c.json({ entry: loadTimeEntry(c.var.account, id) } satisfies TimeEntryReply);
  });
}

/** Skips entries that are on the draft already. */
function billTime(tx: Tx, invoiceId: string, entryIds: string[]): void {
  const invoice = invoiceById(tx, invoiceId);
  const presentIds = new Set(invoice.lines.map(({ time_entry_id }) => time_entry_id));
  const added = [...new Set(entryIds)].filter((id) => !presentIds.has(id));
  if (added.length === 0) return;
  const tax_ids = taxesOfNewLine(
    invoice.taxes,
    invoice.lines.map((line) => line.tax_ids),
  );
  const lines = timeLines(tx, added, invoice.currency).map(({ unit_price, ...line }) => {
    if (unit_price === null) {
      throw refuse(
        "CONFLICT",
        `"${line.name}" has no hourly rate in ${invoice.currency}. Set one, or add it in the invoice's editor with a price.`,
      );
    }
    return {
      ...line,
      item_id: null,
      price: minorOf(unit_price, invoice.currency, "rate"),
      discount_percent: null,
      discount: null,
      tax_ids,
      net: 0,
    };
  });
  changeLines(tx, invoice, [...invoice.lines, ...lines]);
}

function unbillTime(tx: Tx, id: string): void {
  const { invoice_id } = entryById(tx, id);
  if (!invoice_id) return;
  const invoice = invoiceById(tx, invoice_id);
  const lines = invoice.lines.filter(({ time_entry_id }) => time_entry_id !== id);
  changeLines(tx, invoice, lines);
}
