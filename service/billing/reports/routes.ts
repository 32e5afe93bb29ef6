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
/** The window asks for commas where the computer's language has them. Scripts and older desktops get points. */
const listQuery = z.object({ fractions: z.enum(["point", "comma"]).optional() });
const query = listQuery.extend({ from: limit, to: limit, format: z.literal("csv").optional() });

export function reportRoutes(app: App): void {
  app.get("/invoices/reports/:kind", (c) => {
    const kind = c.req.param("kind");
    if (!isReport(kind)) throw refuse("NOT_FOUND", "Unknown report");
    const { format, fractions, ...period } = readQuery(c, query);
    const { reply, csv } = REPORTS[kind];
    return format
      ? asCsv(c, csv(c.var.account, period, fractions))
      : c.json(reply(c.var.account, period));
  });
  for (const [list, csv] of Object.entries({ invoices: invoicesCsv, payments: paymentsCsv })) {
    app.get(`/export/${list}.csv`, (c) =>
      asCsv(c, csv(c.var.account, readQuery(c, listQuery).fractions)),
    );
  }
}

const isReport = (kind: string): kind is keyof typeof REPORTS => Object.hasOwn(REPORTS, kind);

const asCsv = (c: Context, text: string) =>
  c.body(text, 200, { "content-type": "text/csv; charset=utf-8" });
