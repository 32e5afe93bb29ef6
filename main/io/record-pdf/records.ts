/** Loads records and returns their printed pages. */
import type { CompanyDetailReply } from "../../../domain/api/companies.ts";
import type { ContactDetailReply, ContactRecord } from "../../../domain/api/contacts.ts";
import type { DealDetailReply } from "../../../domain/api/deals.ts";
import type { ActivityEntry } from "../../../domain/api/tags.ts";
import type { Note, Task } from "../../../domain/api/tasks.ts";
import type { SmsMessage } from "../../../domain/api/texts.ts";
import { COMPANY_FIELDS } from "../../../domain/fields/companies.ts";
import { CONTACT_FIELDS } from "../../../domain/fields/contacts.ts";
import { DEAL_FIELDS } from "../../../domain/fields/deals.ts";
import { convertWholeDays } from "../../../domain/whole-days.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import { workerApi } from "../../account/worker-api.ts";
import { printedFields } from "./fields.ts";
import {
  formatPdfDate,
  formatPdfDateTime,
  formatPdfMoney,
  formatPdfPhone,
  type Html,
  html,
  NONE,
} from "./format.ts";
import {
  activitySection,
  article,
  customFieldsPdfSection,
  details,
  longText,
  notesSection,
  section,
} from "./sections.ts";

export interface PrintOptions {
  currency: string;
  /** The account's time zone, because days without a time are stored as midnight in it. */
  zone: string;
}

export interface RecordPdfSection {
  html: Html;
  /** For the name of the file. Null if the record couldn't be loaded or has no name. */
  title: string | null;
}

export async function buildRecordPdfSection(
  kind: string,
  id: string,
  printing: PrintOptions,
): Promise<RecordPdfSection> {
  const { currency } = printing;
  try {
    if (kind === "contact") return await contactPdfSection(id, printing);
    if (kind === "company") return await companyPdfSection(id, currency);
    return await dealPdfSection(id, currency);
  } catch {
    const word = kind === "contact" || kind === "company" ? kind : "deal";
    const text = `This ${word} could not be loaded. Check you are signed in and online, then try again.`;
    return { html: html`<p class="missing">${text}</p>`, title: null };
  }
}

async function contactPdfSection(
  id: string,
  { currency, zone }: PrintOptions,
): Promise<RecordPdfSection> {
  const { contact } = await workerApi<ContactDetailReply>(`/contacts/${encodeURIComponent(id)}`);
  const thread = encodeURIComponent(`c:${id}`);
  const [notes, tasks, messages, activity] = await Promise.all([
    list<Note>("notes", "/notes", { contact_id: id, limit: 200 }),
    list<Task>("tasks", "/tasks", { contact_id: id, status: "all", limit: 500 }),
    list<SmsMessage>("messages", `/sms-threads/${thread}/messages`, { limit: 50, mark_read: "0" }),
    list<ActivityEntry>("activity", "/activity", { contact_id: id, limit: 30 }),
  ]);
  const name = fullName(contact);
  const header = html`<header>
    <h1>${name || "Unnamed contact"}</h1>
    ${contact.company_name && html`<p class="sub">${contact.company_name}</p>`}
    ${contact.tags.length > 0 && html`<p>${contact.tags.map(tagChip)}</p>`}
  </header>`;
  const about = details({
    ...printedFields(CONTACT_FIELDS, contact, currency),
    "Last contact": formatPdfDate(contact.last_contacted_at),
    Created: formatPdfDate(contact.created_at),
  });
  return {
    title: name || null,
    html: article(header, [
      section("Details", about),
      customFieldsPdfSection(contact.custom_fields),
      longText("About", contact.notes),
      notesSection(notes),
      section(
        "Tasks",
        tasks.sort(byDue).map((task) => taskLine(task, zone)),
        tasks.length,
      ),
      section("Recent messages", messages.map(messageBox), messages.length),
      activitySection(activity),
    ]),
  };
}

async function companyPdfSection(id: string, currency: string): Promise<RecordPdfSection> {
  const { company } = await workerApi<CompanyDetailReply>(`/companies/${encodeURIComponent(id)}`);
  const [contacts, deals] = await Promise.all([
    list<ContactRecord>("contacts", "/contacts", { company: id, limit: 1000 }),
    cloudDb
      .select<{ title: string; value_cents: number | null; close_date: string | null }>("deals", {
        columns: "title, value_cents, close_date",
        where: { company_id: id },
        orderBy: "created_at DESC",
      })
      .catch(() => []),
  ]);
  const header = html`<header>
    <h1>${company.name}</h1>
    ${company.industry && html`<p class="sub">${company.industry}</p>`}
  </header>`;
  const about = details({
    ...printedFields(COMPANY_FIELDS, company, currency),
    Created: formatPdfDate(company.created_at),
  });
  const people = contacts.map(
    (contact) => html`<div class="line"><span>${fullName(contact)}</span>
      ${contact.email && html`<span class="mono">${contact.email}</span>`}
      ${contact.phone && html`<span class="mono">${formatPdfPhone(contact.phone)}</span>`}</div>`,
  );
  const lines = deals.map(
    ({ title, value_cents, close_date }) => html`<div class="line"><span>${title}</span>
      <span class="mono">${value_cents ? formatPdfMoney(value_cents, currency) : NONE}</span>
      ${close_date && html`<span class="mono">closes ${formatPdfDate(close_date)}</span>`}</div>`,
  );
  return {
    title: company.name,
    html: article(header, [
      section("Details", about),
      customFieldsPdfSection(company.custom_fields),
      longText("About", company.notes),
      section("Contacts", people, people.length),
      section("Deals", lines, lines.length),
    ]),
  };
}

async function dealPdfSection(id: string, currency: string): Promise<RecordPdfSection> {
  const { deal } = await workerApi<DealDetailReply>(`/deals/${encodeURIComponent(id)}`);
  const [notes, activity] = await Promise.all([
    list<Note>("notes", "/notes", { deal_id: id, limit: 200 }),
    list<ActivityEntry>("activity", "/activity", { deal_id: id, limit: 30 }),
  ]);
  const value = deal.value_cents ? formatPdfMoney(deal.value_cents, currency) : null;
  const header = html`<header>
    <h1>${deal.title}</h1>
    <p class="sub">
      ${deal.stage_name && html`<span class="chip">${deal.stage_name}</span>`}
      ${value && html`<strong class="mono">${value}</strong>`}
    </p>
  </header>`;
  const about = details({
    ...printedFields(DEAL_FIELDS, deal, currency),
    Created: formatPdfDate(deal.created_at),
  });
  return {
    title: deal.title,
    html: article(header, [
      about,
      customFieldsPdfSection(deal.custom_fields),
      longText("Description", deal.notes),
      notesSection(notes),
      activitySection(activity),
    ]),
  };
}

/** If the items can't be loaded, the rest is printed. */
async function list<Item>(
  key: string,
  path: string,
  query: Record<string, string | number>,
): Promise<Item[]> {
  try {
    const reply = await workerApi<Record<string, Item[] | undefined> | null>(path, { query });
    return reply?.[key] ?? [];
  } catch {
    return [];
  }
}

function fullName(contact: { first_name: string | null; last_name: string | null }): string {
  return `${contact.first_name ?? ""} ${contact.last_name ?? ""}`.trim();
}

function tagChip({ name, color }: { name: string; color: string | null }): Html {
  const shade = /^#[0-9a-f]{6}$/i.test(color ?? "") ? color : "#57534E";
  const style = `color:${shade};border-color:${shade}40;background:${shade}14`;
  return html`<span class="chip" style="${style}">${name}</span>`;
}

function byDue(a: Task, b: Task): number {
  const due = (task: Task) => task.due_at ?? "";
  return a.is_done - b.is_done || (due(a) < due(b) ? -1 : due(a) > due(b) ? 1 : 0);
}

function taskLine({ title, is_done, is_priority, ...times }: Task, zone: string): Html {
  const { due_at } = convertWholeDays(times, zone, Temporal.Now.timeZoneId());
  return html`<div class="task ${is_done ? "done" : ""}">${is_done ? "☒" : "☐"}
    <span>${title}</span>
    ${Boolean(is_priority) && html`<span class="chip priority">priority</span>`}
    ${due_at && html`<span class="due">${formatPdfDate(due_at)}</span>`}</div>`;
}

/** Returns null if the text was sent. */
function deliveryNote({ status, error_message }: SmsMessage): string | null {
  if (status === "scheduled") return "scheduled";
  const isLost = ["failed", "undelivered", "canceled", "local"].includes(status ?? "");
  return isLost ? error_message || "not sent" : null;
}

function messageBox(message: SmsMessage): Html {
  const { direction, scheduled_send_at, sent_at, body, media_json } = message;
  const isOut = direction === "outbound";
  const note = isOut && deliveryNote(message);
  const when = formatPdfDateTime((note === "scheduled" && scheduled_send_at) || sent_at);
  return html`<div class="box ${isOut ? "out" : ""}">
    <p class="meta">${isOut ? "→" : "←"} ${when}${note && ` · ${note}`}</p>
    <p class="text">${body || (media_json && "(picture)")}</p></div>`;
}
