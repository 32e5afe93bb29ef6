import type { QuoteFilter, QuotesReply } from "../../../domain/api/billing/quotes.ts";
import { accountDay } from "../../core/settings/zone.ts";
import type { Account } from "../../core/store/account.ts";
import { type Condition, customerCondition, findPage, textConditions } from "../list.ts";
import type { StoredQuote } from "../rows.ts";
import { toQuote } from "./quotes.ts";

export function listQuotes(
  account: Account,
  filter: QuoteFilter & { limit: number; offset: number },
): QuotesReply {
  const customer = customerCondition(filter);
  const today = accountDay(account);
  const { status, q } = filter;
  const statusCondition: Condition[] = status ? [[`${EFFECTIVE_STATUS} = ?`, today, status]] : [];
  const conditions = [customer, ...textConditions(q), ...statusCondition];
  const { documents, total } = findPage<StoredQuote>(account, "quotes", conditions, filter);
  return {
    quotes: documents.map((quote) => toQuote(account, quote)),
    total,
    ...sumsOf(account, customer, today),
  };
}

const EFFECTIVE_STATUS = "iif(i.status = 'open' AND i.valid_until < ?, 'expired', i.status)";

function sumsOf(account: Account, [condition, ...args]: Condition, today: string) {
  const parts = account.all<{ status: string; currency: string; count: number; minor: number }>(
    `SELECT ${EFFECTIVE_STATUS} AS status, i.currency, count(*) AS count, sum(i.total_minor) AS minor
     FROM quotes i WHERE i.deleted_at IS NULL AND ${condition} GROUP BY 1, 2`,
    today,
    ...args,
  );
  const countOf = (status?: string) =>
    parts
      .filter((part) => !status || part.status === status)
      .reduce((sum, { count }) => sum + count, 0);
  const open = parts.filter(({ status }) => status === "open");
  return {
    open_value: Object.fromEntries(open.map(({ currency, minor }) => [currency, minor])),
    status_totals: {
      all: countOf(),
      open: countOf("open"),
      accepted: countOf("accepted"),
      expired: countOf("expired"),
      draft: countOf("draft"),
    },
  };
}
