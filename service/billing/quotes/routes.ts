import { z } from "zod";
import type { ConvertReply, QuoteReply, QuotesReply } from "../../../domain/api/billing/quotes.ts";
import type { App } from "../../core/area.ts";
import { flag, line, prose, readBody, readQuery } from "../../core/http/read.ts";
import type { Account } from "../../core/store/account.ts";
import { runOnce } from "../../core/store/once.ts";
import { cardProblem } from "../cards/payable.ts";
import { baseListQuery, quoteBody, seenDraft } from "../request-schemas.ts";
import { convertQuote } from "./convert.ts";
import { listQuotes } from "./list.ts";
import {
  acceptQuote,
  createQuote,
  declineQuote,
  issueQuote,
  loadQuote,
  removeQuote,
  updateQuote,
} from "./quotes.ts";

const listQuery = baseListQuery.extend({
  status: z.enum(["open", "accepted", "expired", "draft"]).optional(),
});

export function quoteRoutes(app: App): void {
  const replyOf = (account: Account, id: string): QuoteReply => ({
    quote: loadQuote(account, id),
  });

  app.get("/quotes", (c) =>
    c.json(listQuotes(c.var.account, readQuery(c, listQuery)) satisfies QuotesReply),
  );
  app.get("/quotes/:id", (c) => c.json(replyOf(c.var.account, c.req.param("id"))));

  app.post("/quotes", async (c) => {
    const body = await readBody(c, quoteBody);
    const { account } = c.var;
    const { id } = account.write((tx) =>
      runOnce(tx, body.request_id, () => ({ id: createQuote(tx, body) })),
    );
    return c.json(replyOf(account, id), 201);
  });

  app.patch("/quotes/:id", async (c) => {
    const body = await readBody(c, quoteBody);
    c.var.account.write((tx) => updateQuote(tx, c.req.param("id"), body));
    return c.json(replyOf(c.var.account, c.req.param("id")));
  });

  app.post("/quotes/:id/issue", async (c) => {
    const id = c.req.param("id");
    const seen = await readBody(c, seenDraft);
    c.var.account.write((tx) => issueQuote(tx, id, cardProblem, seen));
    return c.json(replyOf(c.var.account, id));
  });

  app.post("/quotes/:id/accept", async (c) => {
    const { accepted_by_name = null } = await readBody(
      c,
      z.object({ accepted_by_name: line(200) }),
    );
    const id = c.req.param("id");
    const accepted = { accepted_by_name, accepted_via: "manual" } as const;
    c.var.account.write((tx) => acceptQuote(tx, id, accepted));
    return c.json(replyOf(c.var.account, id));
  });

  app.post("/quotes/:id/decline", async (c) => {
    const { reason = null } = await readBody(c, z.object({ reason: prose(1_000) }));
    const id = c.req.param("id");
    c.var.account.write((tx) => declineQuote(tx, id, reason));
    return c.json(replyOf(c.var.account, id));
  });

  app.post("/quotes/:id/convert", (c) => {
    const invoice_id = c.var.account.write((tx) => convertQuote(tx, c.req.param("id")));
    return c.json({ invoice_id } satisfies ConvertReply);
  });

  app.delete("/quotes/:id", (c) => {
    const { confirm_paid = false } = readQuery(c, z.object({ confirm_paid: flag }));
    c.var.account.write((tx) => removeQuote(tx, c.req.param("id"), confirm_paid));
    return c.json({ ok: true });
  });
}
