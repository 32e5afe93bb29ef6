/** The contacts, companies and deals of the example shop, a small joinery. */

import type { Company } from "../../../bridge/contract/companies.ts";
import type { Contact } from "../../../bridge/contract/contacts.ts";
import type { Deal } from "../../../bridge/contract/deals.ts";
import type { CustomField, ListedView } from "../../../bridge/contract/tags.ts";
import type { DuplicateGroup } from "../../../domain/api/contacts.ts";
import type { ContactStatusRecord, DealStageRecord } from "../../../domain/api/deals.ts";
import type { DeletedKind, DeletedRecordsReply } from "../../../domain/api/records.ts";
import type { TagRecord } from "../../../domain/api/tags.ts";
import type { Audience, Channel } from "../../../domain/audience.ts";
import { DAY_MS, HOUR_MS } from "../../../domain/durations.ts";
import { COMPANY_FIELDS } from "../../../domain/fields/companies.ts";
import { CONTACT_FIELDS } from "../../../domain/fields/contacts.ts";
import { DEAL_FIELDS } from "../../../domain/fields/deals.ts";
import { blankRecord } from "../../../domain/fields/table.ts";
import { avatarColorFor } from "../../ui/names.ts";

const now = Date.now();

export const fromNow = (ms: number): string => new Date(now + ms).toISOString();
export const daysFromNow = (days: number): string => fromNow(days * DAY_MS);

const itemAt = (list: readonly string[], index: number): string => list[index % list.length] ?? "";
const createMany = <T>(count: number, make: (n: number) => T): T[] =>
  Array.from({ length: count }, (_, n) => make(n));

const stored = { user_id: "u1", created_at: fromNow(0), updated_at: fromNow(0), deleted_at: null };

// First name, last name, company, city, mobile
const SAMPLES = [
  ["Amara", "Osei", "Fernhill Café", "Hamilton", "+19055550112"],
  ["Anders", "Lindqvist", "Lindqvist Architects", "Toronto", "+14165550147"],
  ["Beatriz", "Salgado", "Salgado Tile & Stone", "Burlington", "+12895550165"],
  ["Callum", "Reid", "Harbour Row Condos", "Oakville", "+19055550183"],
  ["Farah", "Haddad", "Haddad Interiors", "Hamilton", "+19055550154"],
  ["Isabelle", "Tessier", "Tessier Bakery", "Dundas", "+19055550108"],
  ["Liam", "O'Shea", "O'Shea Builders", "Guelph", "+15195550129"],
  ["Nadia", "Petrova", "Cedar Lane Vet Clinic", "Burlington", "+19055550134"],
] as const;
const sample = (n: number) => {
  const [firstName, lastName, company, city, phone] = SAMPLES[n % 8] ?? SAMPLES[0];
  return { firstName, lastName, company, city, phone };
};

export const tags: TagRecord[] = [
  ["t1", "Repeat customer", "#15803D"],
  ["t2", "Quote requested", "#B45309"],
  ["t3", "Referral", "#1D4ED8"],
].map(([id = "", name = "", color = ""], index) => ({
  ...stored,
  id,
  name,
  color,
  is_pinned: 1,
  position: index + 1,
}));
const tagsAt = (...indexes: number[]) =>
  indexes.flatMap((index) => tags[index] ?? []).map(({ id, name, color }) => ({ id, name, color }));

const statusAt = (n: number) => [0, 1, 1, 2, 1][n % 5] as number;

export const statuses: ContactStatusRecord[] = [
  ["Lead", "#0EA5E9"],
  ["Customer", "#10B981"],
  ["Past customer", "#94A3B8"],
].map(([name = "", color = ""], position) => ({
  id: `st${position}`,
  name,
  color,
  position,
  is_default: position === 0,
  contact_count: createMany(64, statusAt).filter((status) => status === position).length,
}));

export const contacts: Contact[] = createMany(64, (n) => {
  const { firstName, lastName, company, city, phone } = sample(n);
  const round = Math.floor(n / 8);
  const firstWord = company.toLowerCase().split(/[^a-z]/)[0];
  return {
    ...stored,
    ...blankRecord(CONTACT_FIELDS),
    id: `c${n}`,
    first_name: firstName,
    last_name: round > 0 ? `${lastName} ${round + 1}` : lastName,
    email: `${firstName}.${lastName.replace("'", "")}@${firstWord}.example.com`.toLowerCase(),
    phone,
    primary_phone: "phone" as const,
    company_id: `co${n % 8}`,
    company_name: company,
    city,
    avatar_color: avatarColorFor(`${firstName} ${lastName}`),
    status: statuses[statusAt(n)] ?? null,
    status_id: `st${statusAt(n)}`,
    last_contacted_at: fromNow(-7 * n * HOUR_MS),
    created_at: daysFromNow(-n),
    deal_value_cents: n % 3 === 0 ? (n + 1) * 125_000 : 0,
    unsubscribed_channels: n % 11 === 0 ? ["sms"] : [],
    tags: n % 4 === 0 ? tagsAt(n % 3) : n % 5 === 0 ? tagsAt(0, 2) : [],
    addresses_json: "[]",
    custom_field_values: JSON.stringify({ company_size: String((n % 7) * 5 + 2) }),
  };
});

export const duplicateGroups: DuplicateGroup[] = contacts.slice(0, 2).map(({ email }) => {
  const duplicates = contacts.filter((contact) => contact.email === email);
  return { on: "email", match: email ?? "", contacts: duplicates, size: duplicates.length };
});

export const companies: Company[] = createMany(8, (i) => {
  const { company, city } = sample(i);
  return {
    ...stored,
    ...blankRecord(COMPANY_FIELDS),
    id: `co${i}`,
    name: company,
    industry: itemAt(["Construction", "Retail", "Hospitality", "Services"], i),
    website: `https://${company.toLowerCase().replace(/[^a-z]+/g, "-")}.example.com`,
    city,
    contact_count: 3 + i,
    deal_count: i % 3,
    revenue_cents: (i % 3) * 480_000,
    last_activity_at: null,
    address_search: "",
    addresses_json: "[]",
    tags: [],
    custom_field_values: "{}",
  };
});

export const stages: DealStageRecord[] = [
  ["Enquiry", "#78716C"],
  ["Site visit", "#2563EB"],
  ["Quote sent", "#7C3AED"],
  ["Scheduled", "#0D9488"],
  ["Won", "#15803D"],
  ["Lost", "#B91C1C"],
].map(([name = "", color = ""], position) => ({
  ...stored,
  id: String(position + 1),
  name,
  color,
  position,
  is_won: name === "Won" ? 1 : 0,
  is_lost: name === "Lost" ? 1 : 0,
  archived: 0,
  probability: [10, 35, 60, 80][position] ?? null,
  rot_days: null,
  pipeline_id: "p1",
}));

const JOBS = ["Kitchen refit", "Staircase", "Reception desk", "Built-in wardrobe"];

export const deals: Deal[] = createMany(14, (n) => {
  const { firstName, lastName, company } = sample(n);
  const stage = stages[n % 5] as DealStageRecord;
  return {
    ...blankRecord(DEAL_FIELDS),
    id: `d${n}`,
    title: `${itemAt(JOBS, n)} — ${firstName}`,
    value_cents: (n + 2) * 340_000,
    stage_id: stage.id,
    stage_name: stage.name,
    stage_color: stage.color,
    is_won: stage.is_won,
    is_lost: 0,
    won_at: stage.is_won ? daysFromNow(-n) : null,
    closed_at: stage.is_won ? daysFromNow(-n) : null,
    position: Math.floor(n / 5),
    contact_id: `c${n}`,
    contact_name: `${firstName} ${lastName}`,
    company_id: `co${n % 8}`,
    company_name: company,
    close_date: n % 3 === 0 ? daysFromNow(n).slice(0, 10) : null,
    custom_field_values: "{}",
    tags: n % 5 === 0 ? tagsAt(1) : [],
    created_at: daysFromNow(-3 * n),
    updated_at: daysFromNow(-n),
  };
});

export const customFields: CustomField[] = [
  {
    id: "cf-1",
    entity: "contact",
    label: "Company size",
    field_key: "company_size",
    field_type: "number",
    options: null,
    position: 0,
    created_at: fromNow(0),
  },
];

const countWithTag = (records: { tags?: { id: string }[] }[], tagId: string) =>
  records.filter(({ tags = [] }) => tags.some(({ id }) => id === tagId)).length;

export const countTags = () =>
  tags.map(({ id }) => ({
    id,
    contact_count: countWithTag(contacts, id),
    deal_count: countWithTag(deals, id),
  }));

export const savedViews: ListedView[] = [tags[1], tags[0]]
  .filter((tag) => tag !== undefined)
  .map(({ id, name, color }, position) => ({
    ...stored,
    id: String(position + 1),
    entity: "contact",
    entity_type: "contact",
    name,
    color,
    filter_json: JSON.stringify({ tagName: name }),
    position,
    count: countWithTag(contacts, id),
  }));

export function audience(_channel: Channel, audience: Audience): string[] {
  const isIncluded = ({ id, tags }: Contact) => {
    if (audience.kind === "preset") return audience.id === "all";
    if (audience.kind === "tags") return tags.some((tag) => audience.tagIds.includes(tag.id));
    return "contactIds" in audience && audience.contactIds.includes(id);
  };
  return contacts.filter(isIncluded).map(({ id }) => id);
}

/** Returns some deleted contacts. The first three were deleted at the same time. */
export function listDeleted(kind: DeletedKind): DeletedRecordsReply {
  const deleted = kind === "contacts" ? contacts.slice(0, 6) : [];
  const items = deleted.map(({ id, first_name, last_name, email }, n) => ({
    id,
    name: `${first_name} ${last_name}`,
    detail: email,
    deleted_at: daysFromNow(n < 3 ? -1 : -n),
  }));
  return { items, total: items.length };
}
