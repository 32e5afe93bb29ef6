/** Finds the records that the command palette offers for what is typed. */
import type { Company } from "../../../bridge/contract/companies.ts";
import type { Contact } from "../../../bridge/contract/contacts.ts";
import type { ListedDeal } from "../../../bridge/contract/deals.ts";
import type { Task } from "../../../domain/api/tasks.ts";
import { foldText } from "../../../domain/text.ts";
import { bridge } from "../../api/forward.ts";
import { pageExists } from "../routes.tsx";

export interface Found {
  contacts: (Pick<Contact, "id" | "first_name" | "last_name"> & Partial<Contact>)[];
  companies: Pick<Company, "id" | "name" | "city">[];
  deals: Pick<ListedDeal, "id" | "title" | "value_cents">[];
  tasks: Pick<Task, "id" | "title" | "due_at">[];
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
  const wanted = foldText(query);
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
      read<Found["contacts"][number]>("/contacts/id", () =>
        blank ? bridge.contacts.list({ limit: 6 }) : bridge.contacts.search(query),
      ),
      read("/deals", allDeals),
      tryRead("/companies/id", () => bridge.companies.search(query)),
      tryRead("/tasks/id", () => bridge.tasks.search(query, 5)),
    ]);
    return {
      contacts: contacts.slice(0, 6),
      deals: deals.filter(({ title }) => blank || foldText(title).includes(wanted)).slice(0, 4),
      companies: companies.slice(0, 4),
      tasks: tasks.slice(0, 4),
      incomplete,
    };
  } catch {
    return { ...NOTHING_FOUND, incomplete: true };
  }
}
