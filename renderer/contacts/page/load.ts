/** Loads everything that the page of a contact shows. */
import type { Contact } from "../../../domain/api/contacts.ts";
import type { Deal } from "../../../domain/api/deals.ts";
import type { CallRecord } from "../../../domain/api/phone/calls.ts";
import type { ActivityEntry } from "../../../domain/api/tags.ts";
import type { Note, Task } from "../../../domain/api/tasks.ts";
import { apiClient } from "../../api/client.ts";
import { loadOrFallback } from "../../records/partial-load.ts";
import { latestActivity, latestCalls } from "../../records/timeline/history.ts";

export interface ContactPageData {
  contact: Contact | null;
  notes: Note[];
  tasks: Task[];
  deals: Deal[];
  activity: ActivityEntry[];
  calls: CallRecord[];
  /** The parts that could not be loaded. */
  failed: string[];
}

export async function loadContactPage(id: string): Promise<ContactPageData> {
  const failed: string[] = [];
  const loadPart = <T>(load: Promise<T[]>, label: string) =>
    loadOrFallback<T[]>(load, [], label, failed);
  const [contact, notes, tasks, deals, activity, calls] = await Promise.all([
    apiClient.contacts.get(id),
    loadPart(apiClient.notes.list({ contactId: id }), "notes"),
    loadPart(apiClient.tasks.list({ contactId: id }), "tasks"),
    loadPart(apiClient.deals.list({ contactId: id }), "deals"),
    loadPart(latestActivity({ contact_id: id }), "activity"),
    loadPart(latestCalls(id), "calls"),
  ]);
  return { contact, notes, tasks, deals, activity, calls, failed };
}
