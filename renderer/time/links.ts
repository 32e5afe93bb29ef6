import type { Company } from "../../domain/api/companies.ts";
import type { Deal } from "../../domain/api/deals.ts";
import type { TimeEntry, TimeEntryFilter } from "../../domain/api/time.ts";
import { apiClient } from "../api/client.ts";
import { findContacts, type PickedContact, pickedContact } from "../records/picks.ts";
import type { PageRecord } from "../stores/record-parts.ts";
import { LINK_ENTITY_KINDS, type LinkedEntity } from "../ui/entity-link-picker.tsx";
import { namedFirst } from "../ui/search.ts";

/** Time is shown for the most specific of these records. */
export type TimerTarget = Pick<TimeEntry, "contact_id" | "company_id" | "deal_id">;

export const targetOf = (links: readonly LinkedEntity[]): TimerTarget => {
  const idOf = (kind: LinkedEntity["kind"]) => links.find((link) => link.kind === kind)?.id ?? null;
  return { contact_id: idOf("contact"), company_id: idOf("company"), deal_id: idOf("deal") };
};

/** Returns the record of a page, with the records that it brings along. */
export function linkOf(record: PageRecord): LinkedEntity {
  if (record.kind === "contact") return contactLink(pickedContact(record.contact));
  return record.kind === "company" ? companyLink(record.company) : dealLink(record.deal);
}

export const filterOf = (record: PageRecord): TimeEntryFilter => ({
  [`${record.kind}_id`]: linkOf(record).id,
});

export const linksOf = (entry: TimeEntry): LinkedEntity[] =>
  linked([
    ["contact", entry.contact_id, entry.contact_name],
    ["company", entry.company_id, entry.company_name],
    ["deal", entry.deal_id, entry.deal_title],
  ]);

type Named = [
  kind: LinkedEntity["kind"],
  id: string | null | undefined,
  name: string | null | undefined,
];

const linked = (records: Named[]): LinkedEntity[] =>
  records.flatMap(([kind, id, name]) =>
    id ? [{ kind, id, label: name || LINK_ENTITY_KINDS[kind].noun }] : [],
  );

const contactLink = ({ id, name, detail, company }: PickedContact): LinkedEntity => ({
  kind: "contact",
  id,
  label: name,
  sublabel: detail ?? undefined,
  brings: linked([["company", company?.id, company?.name]]),
});

const companyLink = ({ id, name, city }: Pick<Company, "id" | "name" | "city">): LinkedEntity => ({
  kind: "company",
  id,
  label: name,
  sublabel: city ?? undefined,
});

const dealLink = (deal: Deal): LinkedEntity => ({
  kind: "deal",
  id: deal.id,
  label: deal.title,
  sublabel: deal.contact_name || undefined,
  brings: linked([
    ["contact", deal.contact_id, deal.contact_name],
    ["company", deal.company_id, deal.company_name],
  ]),
});

/** Returns the best matches first, and only a few of each kind, so that none hides the others. */
export async function findLinks(text: string): Promise<LinkedEntity[]> {
  const [contacts, companies, deals] = await Promise.all([
    findContacts(text),
    apiClient.companies.pick(text),
    apiClient.deals.list({ title: text, limit: 3, customFields: false }),
  ]);
  const found = [
    ...contacts.slice(0, 4).map(contactLink),
    ...companies.slice(0, 3).map(companyLink),
    ...deals.map(dealLink),
  ];
  return namedFirst(found, ({ label }) => label, text);
}
