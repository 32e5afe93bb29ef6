/** A company with all that its page shows. */
import type { CompanyDetail } from "../../../bridge/contract/companies.ts";
import type { Contact } from "../../../domain/api/contacts.ts";
import type { ActivityEntry } from "../../../domain/api/tags.ts";
import { apiClient } from "../../api/client.ts";
import { renewed } from "../../records/list/more.tsx";
import type { RelatedRecords } from "../../records/page/related-tabs.tsx";
import { loadOrFallback } from "../../records/partial-load.ts";
import { keepEarlier, latestActivity } from "../../records/timeline/history.ts";

export interface CompanyPageData extends RelatedRecords {
  company: CompanyDetail | null;
  /** Of thousands the first ones. */
  people: Contact[];
  activity: ActivityEntry[];
  /** The parts that could not be loaded. */
  failed: string[];
}

const PEOPLE = 500;

export const peopleOf = (companyId: string, offset = 0) =>
  apiClient.contacts.list({ companyId, limit: PEOPLE, offset });

/** Whoever has gone far down a list stays there while the page is read anew. */
export const refreshed = (fresh: CompanyPageData, shown: CompanyPageData): CompanyPageData => ({
  ...keepEarlier(fresh, shown),
  people: renewed(fresh.people, shown.people, fresh.people.length === PEOPLE),
});

export async function loadCompanyPage(id: string): Promise<CompanyPageData> {
  const failed: string[] = [];
  const side = <T>(load: Promise<T[]>, label: string) =>
    loadOrFallback<T[]>(load, [], label, failed);
  const [company, people, deals, notes, activity, tasks] = await Promise.all([
    apiClient.companies.get(id),
    side(peopleOf(id), "people"),
    side(apiClient.deals.list({ companyId: id }), "deals"),
    side(apiClient.notes.list({ companyId: id }), "notes"),
    side(latestActivity({ company_id: id }), "activity"),
    side(apiClient.tasks.list({ companyId: id }), "tasks"),
  ]);
  return { company, people, deals, notes, activity, tasks, failed };
}
