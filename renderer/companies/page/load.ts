/** Loads everything that the page of a company shows. */
import type { CompanyDetail } from "../../../bridge/contract/companies.ts";
import type { Contact } from "../../../domain/api/contacts.ts";
import type { ActivityEntry } from "../../../domain/api/tags.ts";
import { apiClient } from "../../api/client.ts";
import { refreshFirstPage } from "../../records/list/more.tsx";
import type { RelatedRecords } from "../../records/page/related-tabs.tsx";
import { loadOrFallback } from "../../records/partial-load.ts";
import { keepEarlier, latestActivity } from "../../records/timeline/history.ts";

export interface CompanyPageData extends RelatedRecords {
  company: CompanyDetail | null;
  /** Only the first people. Others are loaded on request. */
  people: Contact[];
  activity: ActivityEntry[];
  /** The parts that could not be loaded. */
  failed: string[];
}

const PEOPLE_PER_PAGE = 500;

export const loadPeople = (companyId: string, offset = 0) =>
  apiClient.contacts.list({ companyId, limit: PEOPLE_PER_PAGE, offset });

/**
 * Keeps the further pages of people and history when the page is reloaded, so that the user stays at the same position.
 */
export const keepFurtherPages = (
  fresh: CompanyPageData,
  shown: CompanyPageData,
): CompanyPageData => ({
  ...keepEarlier(fresh, shown),
  people: refreshFirstPage(fresh.people, shown.people, fresh.people.length === PEOPLE_PER_PAGE),
});

export async function loadCompanyPage(id: string): Promise<CompanyPageData> {
  const failed: string[] = [];
  const loadPart = <T>(load: Promise<T[]>, label: string) =>
    loadOrFallback<T[]>(load, [], label, failed);
  const [company, people, deals, notes, activity, tasks] = await Promise.all([
    apiClient.companies.get(id),
    loadPart(loadPeople(id), "people"),
    loadPart(apiClient.deals.list({ companyId: id }), "deals"),
    loadPart(apiClient.notes.list({ companyId: id }), "notes"),
    loadPart(latestActivity({ company_id: id }), "activity"),
    loadPart(apiClient.tasks.list({ companyId: id }), "tasks"),
  ]);
  return { company, people, deals, notes, activity, tasks, failed };
}
