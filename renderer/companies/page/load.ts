/** A company with all that its page shows. */
import type { CompanyDetail } from "../../../bridge/contract/companies.ts";
import type { Contact } from "../../../domain/api/contacts.ts";
import type { ActivityEntry } from "../../../domain/api/tags.ts";
import { apiClient } from "../../api/client.ts";
import type { RelatedRecords } from "../../records/page/related-tabs.tsx";
import { loadOrFallback } from "../../records/partial-load.ts";
import { latestActivity } from "../../records/timeline/history.ts";

export interface CompanyPageData extends RelatedRecords {
  company: CompanyDetail | null;
  people: Contact[];
  activity: ActivityEntry[];
  /** The parts that could not be loaded. */
  failed: string[];
}

export async function loadCompanyPage(id: string): Promise<CompanyPageData> {
  const failed: string[] = [];
  const side = <T>(load: Promise<T[]>, label: string) =>
    loadOrFallback<T[]>(load, [], label, failed);
  const [company, people, deals, notes, activity, tasks] = await Promise.all([
    apiClient.companies.get(id),
    side(apiClient.contacts.list({ companyId: id }), "people"),
    side(apiClient.deals.list({ companyId: id }), "deals"),
    side(apiClient.notes.list({ companyId: id }), "notes"),
    side(latestActivity({ company_id: id }), "activity"),
    side(apiClient.tasks.list({ companyId: id }), "tasks"),
  ]);
  return { company, people, deals, notes, activity, tasks, failed };
}
