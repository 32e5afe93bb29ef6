/** Finds the records that the command palette offers for what is typed. */
import type { ListedDeal } from "../../../bridge/contract/deals.ts";
import { type CompanyHit, type ContactHit, coming, type TaskHit } from "../api/coming.ts";
import { pageExists } from "../routes.tsx";

export interface Found {
  contacts: ContactHit[];
  companies: CompanyHit[];
  deals: ListedDeal[];
  tasks: TaskHit[];
  /** Not every kind of record could be searched. */
  incomplete: boolean;
}

export const NOTHING_FOUND: Found = {
  contacts: [],
  companies: [],
  deals: [],
  tasks: [],
  incomplete: false,
};

/** Takes the query as typed; a blank one gives the first contacts and deals. */
export async function searchRecords(
  query: string,
  allDeals: () => Promise<ListedDeal[]>,
): Promise<Found> {
  const blank = query.trim() === "";
  const wanted = query.toLowerCase();
  let incomplete = false;
  const read = async <T>(page: string, ask: () => Promise<T[]>) => (pageExists(page) ? ask() : []);
  const tryRead = async <T>(page: string, ask: () => Promise<T[]>) => {
    try {
      return blank ? [] : await read(page, ask);
    } catch {
      incomplete = true;
      return [];
    }
  };
  try {
    const [contacts, deals, companies, tasks] = await Promise.all([
      read("/contacts/id", () =>
        blank ? coming.contacts.list({ limit: 6 }) : coming.contacts.search(query),
      ),
      read("/deals", allDeals),
      tryRead("/companies/id", () => coming.companies.search(query)),
      tryRead("/tasks/id", () => coming.tasks.search(query, 5)),
    ]);
    return {
      contacts: contacts.slice(0, 6),
      deals: deals.filter(({ title }) => blank || title.toLowerCase().includes(wanted)).slice(0, 4),
      companies: companies.slice(0, 4),
      tasks: tasks.slice(0, 4),
      incomplete,
    };
  } catch {
    return { ...NOTHING_FOUND, incomplete: true };
  }
}
