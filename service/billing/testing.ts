/** An account with a contact, and short functions to create invoices and quotes. */
import type { Invoice, InvoiceReply, InvoicesReply } from "../../domain/api/billing/invoices.ts";
import type { CreditNoteReply, LedgerReply } from "../../domain/api/billing/payments.ts";
import type { Quote, QuoteReply } from "../../domain/api/billing/quotes.ts";
import type { ServiceOptions } from "../create-service.ts";
import { testService } from "../testing.ts";

type Fields = Record<string, unknown>;

export const line = (fields: Fields = {}) => ({
  item_id: null,
  name: "Oak table",
  description: null,
  quantity: "1",
  unit_price: "100",
  tax_ids: [],
  discount_percent: null,
  discount_amount: null,
  time_entry_id: null,
  ...fields,
});

/** Random numbers that are the same in each run. */
export function seededRandom(seed: number) {
  let state = seed;
  const next = () => {
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
  const upTo = (most: number) => Math.floor(next() * (most + 1));
  return { upTo, pick: <T>(list: readonly T[]): T => list[upTo(list.length - 1)] as T };
}

export async function billingAccount(options?: Partial<ServiceOptions>) {
  const service = testService(options);
  const client = await service.signUp();
  const { call } = client;
  const created = await call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "Ada",
    last_name: "Tessier",
    email: "ada@tessier.test",
  });
  const contact = created.body.contact.id;
  const document = {
    contact_id: contact,
    company_id: null,
    currency: "USD",
    issue_date: "2027-03-01",
    notes: null,
    terms: null,
    taxes: [],
    charges: [],
  };
  const payload = (fields: Fields = {}) => ({
    ...document,
    due_date: "2027-03-15",
    lines: [line()],
    sync_time: true,
    ...fields,
  });
  const quotePayload = (fields: Fields = {}) => ({
    ...document,
    valid_until: "2027-03-10",
    lines: [line()],
    deposit_percent: "",
    deposit_amount: "",
    ...fields,
  });
  const draft = async (fields?: Fields) =>
    (await call<InvoiceReply>("POST", "/invoices", payload(fields))).body.invoice;
  return {
    service,
    ...client,
    get account() {
      return client.account;
    },
    contact,
    payload,
    quotePayload,
    draft,
    quoted: async (fields: Fields = {}): Promise<Quote> => {
      const created = await call<QuoteReply>("POST", "/quotes", quotePayload(fields));
      const { id } = created.body.quote;
      return (await call<QuoteReply>("POST", `/quotes/${id}/issue`)).body.quote;
    },
    quote: async (id: string) => (await call<QuoteReply>("GET", `/quotes/${id}`)).body.quote,
    /** Returns the path of the public page. */
    link: async (kind: "invoices" | "quotes", id: string) => {
      const { body } = await call<{ url: string }>("POST", `/${kind}/${id}/public-link`);
      return new URL(body.url).pathname;
    },
    /** Requests a public page. With a form, sends that. */
    page: async (path: string, form?: Record<string, string>) => {
      const request = new Request(new URL(path, "http://localhost"), {
        method: form ? "POST" : "GET",
        body: form && new URLSearchParams(form),
      });
      const answer = await service.service.fetch(request);
      const { status, headers } = answer;
      return { status, headers, text: await answer.text() };
    },
    issued: async (fields?: Fields): Promise<Invoice> => {
      const { id } = await draft(fields);
      return (await call<InvoiceReply>("POST", `/invoices/${id}/issue`)).body.invoice;
    },
    invoice: async (id: string) =>
      (await call<InvoiceReply>("GET", `/invoices/${id}`)).body.invoice,
    list: async (query = "") => (await call<InvoicesReply>("GET", `/invoices?${query}`)).body,
    ledger: async (id: string) => (await call<LedgerReply>("GET", `/invoices/${id}/payments`)).body,
    pay: (id: string, amount: string, fields: Fields = {}) =>
      call<{ payment: { id: string } }>("POST", `/invoices/${id}/payments`, {
        amount,
        method: "cash",
        received_at: "2027-03-02",
        send_receipt: false,
        ...fields,
      }),
    credit: (id: string, amount: string, fields: Fields = {}) =>
      call<CreditNoteReply>("POST", `/invoices/${id}/credit-notes`, {
        amount,
        tax_rate: null,
        tax_ids: [],
        reason: "Late",
        ...fields,
      }),
  };
}
