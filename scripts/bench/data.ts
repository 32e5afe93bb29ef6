/** Creates an account like that of a busy shop after years. Each run creates the same records. */
import { PDFDocument } from "@cantoo/pdf-lib";
import { foldText } from "../../domain/text.ts";
import { WORKFLOW_TEMPLATES } from "../../domain/workflows/templates.ts";
import { createInvoice, issueInvoice } from "../../service/billing/invoices.ts";
import { createQuote } from "../../service/billing/quotes/quotes.ts";
import { companySearch } from "../../service/companies/companies.ts";
import { contactKind, contactSearch } from "../../service/contacts/contacts.ts";
import { deleteRecords } from "../../service/core/records/lifecycle.ts";
import { refreshSearch } from "../../service/core/records/search.ts";
import { type Account, insert, type Tx } from "../../service/core/store/account.ts";
import { storeExampleEmail } from "./email.ts";

export const SIZE = {
  contacts: 50_000,
  companies: 5_000,
  deals: 10_000,
  tasks: 5_000,
  activity: 100_000,
  texts: 50_000,
  emails: 5_000,
  hours: 5_000,
  /** The account has as many quotes. */
  invoices: 2_000,
};

const FIRST =
  "Ana Björn Chloé Dmitri Élodie Femi Grace Hiro Inés Jonas Kofi Lena Mateo Noor Olga Paul".split(
    " ",
  );
const LAST =
  "Abara Brandt Côté Duarte Eriksen Fontaine García Huang Ivanova Jansen Kowalski Larsen Moreau Nguyen".split(
    " ",
  );
const CITIES = "Toronto Montréal Łódź Zürich Kraków Porto Québec Malmö Austin Leeds".split(" ");
const TRADES = ["Real estate", "Plumbing", "Catering", "Law", "Design", "Fitness"];
const COLORS = ["#16A34A", "#B91C1C", "#0EA5E9", "#A1A1AA"];

export function fillAccount(account: Account, size = SIZE): void {
  account.write((tx) => {
    const tags = many(20, (i) => insert(tx, "tags", { name: `Tag ${i}`, color: pick(COLORS, i) }));
    const statuses = many(4, (i) =>
      insert(tx, "contact_statuses", {
        name: `Status ${i}`,
        color: pick(COLORS, i),
        position: i,
        is_default: i === 0,
      }),
    );
    const companies = many(size.companies, (i) => addCompany(tx, i));
    const contacts = many(size.contacts, (i) => addContact(tx, i, statuses, companies));
    const deals = addDeals(tx, size.deals, contacts, companies);
    addDetails(tx, "company", companies, tags);
    addDetails(tx, "contact", contacts, tags);
    addDetails(tx, "deal", deals, tags);
    deleteRecords(
      tx,
      contactKind,
      many(1_000, (i) => addContact(tx, i, statuses, companies)),
    );
    refreshSearch(tx, companySearch);
    refreshSearch(tx, contactSearch);
    many(size.tasks, (i) =>
      insert(tx, "tasks", {
        title: `Call ${i}`,
        due_at: time(i * 60),
        completed_at: i % 5 ? time(i * 60) : null,
        contact_id: pick(contacts, i * 7),
        deal_id: i % 2 ? pick(deals, i) : null,
      }),
    );
    many(size.activity, (i) =>
      insert(tx, "activity", {
        entity_type: i % 4 ? "contact" : "company",
        entity_id: i % 4 ? pick(contacts, i * 7) : pick(companies, i),
        action: "updated",
        metadata: JSON.stringify({ name: "Someone", contact_id: pick(contacts, i * 7) }),
        occurred_at: time(i),
      }),
    );
    many(size.texts, (i) => addText(tx, i, pick(contacts, i % 2_000)));
    // No server exists at this address. The emails count as fetched.
    insert(tx, "email_accounts", {
      id: "bench",
      email_address: "shop@mail.invalid",
      imap_host: "mail.invalid",
      smtp_host: "mail.invalid",
      username: "shop",
    });
    many(size.emails, (i) => storeExampleEmail(tx, i));
    many(size.hours, (i) =>
      insert(tx, "time_entries", {
        started_at: time(i * 60),
        duration_sec: 900 + (i % 9) * 600,
        description: `Visit ${i}`,
        deal_id: pick(deals, i),
      }),
    );
    many(size.invoices, (i) => {
      const document = documentFor(pick(contacts, i * 13), i);
      const id = createInvoice(tx, { ...document, due_date: "2026-02-14" });
      if (i % 10) issueInvoice(tx, id);
      createQuote(tx, {
        ...document,
        valid_until: "2026-02-14",
        deposit_percent: null,
        deposit_amount: null,
      });
    });
  });
}

/** Adds one record for each page that shows a single one. */
export async function addOneOfEach(
  post: (path: string, record: object) => Promise<void>,
): Promise<void> {
  const text = { type: "text", props: { html: "<p>Hi {{contact.first_name}}</p>" } };
  await post("/campaigns", { name: "News", content: { subject: "News", blocks: [text] } });
  await post("/forms", { template_id: "contact-me" });
  await post("/workflows", WORKFLOW_TEMPLATES[0]?.definition ?? {});
  const pdf = await PDFDocument.create();
  pdf.addPage([595, 842]).drawText("Lease", { x: 60, y: 760 });
  const place = { type: "signature", role: "client", page: 0, x: 0.1, y: 0.2, w: 0.3, h: 0.05 };
  const paper = {
    file: { name: "Lease.pdf", b64: Buffer.from(await pdf.save()).toString("base64") },
    roles: [{ key: "client", label: "Client", order: 1 }],
    fields: [{ ...place, id: "sign", required: true, label: null }],
    message: null,
  };
  await post("/documents/templates", { ...paper, name: "Lease" });
  const signers = [{ role: "client", name: "Ben Okafor", email: "ben@okafor.test" }];
  await post("/documents/requests", { ...paper, ordered: false, signers });
}

function addCompany(tx: Tx, i: number): string {
  const name = `${pick(LAST, i)} ${pick(TRADES, i)} ${i}`;
  return insert(tx, "companies", {
    name,
    industry: pick(TRADES, i),
    website: `company${i}.example`,
    city: pick(CITIES, i),
  });
}

function addContact(tx: Tx, i: number, statuses: string[], companies: string[]): string {
  const first = pick(FIRST, i);
  const last = `${pick(LAST, i * 3)}${i % 500}`;
  const email = `${foldText(first)}.${i}@example.test`;
  return insert(tx, "contacts", {
    first_name: first,
    last_name: last,
    email,
    phone: `+1416${String(5_000_000 + i)}`,
    company_id: i % 5 ? pick(companies, i) : null,
    position: i % 3 ? "Manager" : null,
    city: pick(CITIES, i),
    source: "Import",
    notes: i % 4 ? null : "Met at the spring fair; likes to be called in the morning.",
    avatar_color: pick(COLORS, i),
    status_id: pick(statuses, i),
    last_contacted_at: i % 2 ? time(i) : null,
    created_at: time(i),
  });
}

/** Some records get several tags, values and addresses, others none. */
function addDetails(
  tx: Tx,
  entity: "contact" | "company" | "deal",
  ids: string[],
  tags: string[],
): void {
  const fields = many(3, (i) =>
    insert(tx, "custom_fields", {
      entity_type: entity,
      name: `Field ${i}`,
      field_key: `field_${i}`,
      type: "text",
      position: i,
    }),
  );
  const owner = `${entity}_id`;
  for (const [i, id] of ids.entries()) {
    if (entity === "deal" && i % 2) continue;
    many(i % 4, (n) => insert(tx, `${entity}_tags`, { [owner]: id, tag_id: pick(tags, i + n) }));
    many(i % 3, (n) =>
      insert(tx, "custom_field_values", {
        custom_field_id: fields[n],
        entity_id: id,
        value: `Value ${i % 100}`,
      }),
    );
    if (entity === "deal" || i % 3 === 0) continue;
    insert(tx, `${entity}_addresses`, {
      [owner]: id,
      label: "home",
      is_primary: 1,
      street: `${i} Main Street`,
      city: pick(CITIES, i),
      postal_code: `A${i}`,
      country: "Canada",
    });
  }
}

const documentFor = (contact: string, i: number) => ({
  contact_id: contact,
  company_id: null,
  currency: "USD",
  issue_date: "2026-01-14",
  notes: null,
  terms: null,
  taxes: [],
  charges: [],
  lines: many(3, (n) => ({
    item_id: null,
    name: `Shelf ${n + 1}`,
    description: null,
    quantity: String(n + 1),
    unit_price: String(80 + (i % 40)),
    tax_ids: [],
    discount_percent: null,
    discount_amount: null,
    time_entry_id: null,
  })),
});

/** Creates two thousand conversations, in which every third text is a reply. */
function addText(tx: Tx, i: number, contact: string): void {
  const isAnswer = i % 3 === 0;
  insert(tx, "sms_messages", {
    thread_key: `c:${contact}`,
    contact_id: contact,
    direction: isAnswer ? "inbound" : "outbound",
    status: isAnswer ? "received" : "delivered",
    body: `The table can be fetched from ${i % 12} o'clock on, or we bring it round.`,
    to_number: `+1416${String(5_000_000 + i)}`,
    sent_at: time(i),
    created_at: time(i),
  });
}

function addDeals(tx: Tx, count: number, contacts: string[], companies: string[]): string[] {
  const pipeline = tx.get<{ id: string }>("SELECT id FROM pipelines")?.id;
  const stages = many(6, (i) =>
    insert(tx, "deal_stages", {
      name: `Stage ${i}`,
      position: i,
      is_won: i === 4,
      is_lost: i === 5,
      pipeline_id: pipeline,
    }),
  );
  return many(count, (i) =>
    insert(tx, "deals", {
      title: `Deal ${i}`,
      value_cents: (i % 900) * 1_000,
      // More than half of the deals are in the first stage, because few shops remove old ones.
      stage_id: i % 2 ? (stages[0] as string) : pick(stages, i / 2),
      // In a used board, the deals are no longer in the order of their creation.
      position: (i * 7_919) % count,
      contact_id: pick(contacts, i * 11),
      company_id: pick(companies, i * 3),
    }),
  );
}

function many<T>(count: number, make: (i: number) => T): T[] {
  return Array.from({ length: count }, (_, i) => make(i));
}

function pick<T>(list: T[], i: number): T {
  return list[i % list.length] as T;
}

function time(i: number): string {
  return new Date(Date.UTC(2026, 0, 1) + i * 60_000).toISOString();
}
