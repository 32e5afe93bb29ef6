/** The endpoints of reports, and of lists for spreadsheets. */
import type { Context } from "hono";
import { z } from "zod";
import type { App } from "../../core/area.ts";
import { readQuery } from "../../core/http/read.ts";
import { refuse } from "../../core/refusal.ts";
import { invoicesCsv, paymentsCsv } from "./lists-csv.ts";
import { REPORTS } from "./replies.ts";

/** Invalid dates are ignored. */
const limit = z.iso.date().optional().catch(undefined);
const query = z.object({ from: limit, to: limit, format: z.literal("csv").optional() });

export function reportRoutes(app: App): void {
  app.get("/invoices/reports/:kind", (c) => {
    const kind = c.req.param("kind");
    if (!isReport(kind)) throw refuse("NOT_FOUND", "Unknown report");
    const { format, ...period } = readQuery(c, query);
    const { reply, csv } = REPORTS[kind];
    return format ? asCsv(c, csv(c.var.account, period)) : c.json(reply(c.var.account, period));
  });
  app.get("/export/invoices.csv", (c) => asCsv(c, invoicesCsv(c.var.account)));
  app.get("/export/payments.csv", (c) => asCsv(c, paymentsCsv(c.var.account)));
}

const isReport = (kind: string): kind is keyof typeof REPORTS => Object.hasOwn(REPORTS, kind);

const asCsv = (c: Context, text: string) =>
  c.body(text, 200, { "content-type": "text/csv; charset=utf-8" });
