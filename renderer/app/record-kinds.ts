/** The kinds of records that the command palette can find and create, in the order of its list. */
import {
  Building2,
  CircleCheck,
  FileSignature,
  FileText,
  Handshake,
  Megaphone,
  Receipt,
  UserPlus,
  UserRound,
} from "lucide-react";
import type { ComponentType } from "react";
import type { Contact, OfferedContact } from "../../bridge/contract/contacts.ts";
import type { BilledDocument } from "../../domain/api/billing/documents.ts";
import { bridge } from "../api/forward.ts";
import { contactFullName } from "../records/contact-name.ts";
import type { CreateDialogProps, CreateKind } from "../stores/create.ts";
import { shortDay } from "../ui/dates.ts";
import type { IconType } from "../ui/icon.tsx";
import { formatCents } from "../ui/money.ts";

export type RecordKind = Findable & (Creatable | HasPageForNew);

interface Findable {
  section: string;
  icon: IconType;
  /** The route of a record. `:id` is replaced by its id. */
  page: string;
  /** An empty query returns the records to show before the user types. */
  find: (query: string) => Promise<SearchHit[]>;
  limit: number;
  /** Shows only records that contain every typed word, also while the next result is loading. */
  matchesAllWords?: boolean;
  /** If this kind can't be searched, the whole search fails. */
  required?: boolean;
}

interface Creatable {
  kind: Exclude<CreateKind, "meeting">;
  create: NewRecord;
}

interface HasPageForNew {
  kind: "company" | "invoice" | "quote" | "document" | "campaign";
  create?: undefined;
}

export interface SearchHit {
  id: string;
  name: string;
  note?: string | null;
  /** Further text to search, besides the name. Phone numbers have only digits here. */
  searchText?: string;
}

interface NewRecord {
  label: string;
  icon: IconType;
  hint: string;
  load: () => Promise<ComponentType<CreateDialogProps>>;
}

export const RECORD_KINDS: readonly RecordKind[] = [
  {
    kind: "contact",
    section: "Contacts",
    icon: UserRound,
    page: "/contacts/:id",
    limit: 6,
    matchesAllWords: true,
    required: true,
    find: async (query) => {
      const found: (OfferedContact | Contact)[] = query
        ? await bridge.contacts.pick(query)
        : await bridge.contacts.list({ limit: 6 });
      // Imported here, because the numbering plans of all countries would slow down the start.
      const { formatPhone } = await import("../ui/phone.ts");
      return found.map((contact) => {
        const { id, company_name, email, phone, phone_secondary: second } = contact;
        const numbers = [phone, second].map((number) => number?.replace(/\D/g, ""));
        return {
          id,
          name: contactFullName(contact),
          // Distinguishes people with the same name.
          note: company_name || email || formatPhone(phone),
          searchText: [email, ...numbers].join(" "),
        };
      });
    },
    create: {
      label: "New contact…",
      icon: UserPlus,
      hint: "C",
      load: async () => (await import("../records/contact-form/dialog.tsx")).ContactFormDialog,
    },
  },
  {
    kind: "company",
    section: "Companies",
    icon: Building2,
    page: "/companies/:id",
    limit: 4,
    find: async (query) => {
      const found = query ? await bridge.companies.search(query) : [];
      return found.map(({ id, name, city }) => ({ id, name, note: city }));
    },
  },
  {
    kind: "deal",
    section: "Deals",
    icon: Handshake,
    page: "/deals/:id",
    limit: 4,
    matchesAllWords: true,
    required: true,
    find: async (query) => {
      const found = await bridge.deals.list({ title: query, limit: 4, customFields: false });
      return found.map(({ id, title, value_cents }) => ({
        id,
        name: title,
        note: value_cents ? formatCents(value_cents) : null,
      }));
    },
    create: {
      label: "New deal…",
      icon: Handshake,
      hint: "D",
      load: async () => (await import("../records/deal-form/dialog.tsx")).DealFormDialog,
    },
  },
  {
    kind: "task",
    section: "Tasks",
    icon: CircleCheck,
    page: "/tasks/:id",
    limit: 4,
    find: async (query) => {
      const found = query ? await bridge.tasks.search(query, 5) : [];
      return found.map(({ id, title, contact_name, due_at }) => ({
        id,
        name: title,
        // Distinguishes tasks with the same title.
        note: [contact_name, shortDay(due_at)].filter(Boolean).join(" · "),
      }));
    },
    create: {
      label: "New task…",
      icon: CircleCheck,
      hint: "T",
      load: async () => (await import("../tasks/index.ts")).TaskEditorDialog,
    },
  },
  {
    kind: "invoice",
    section: "Invoices",
    icon: Receipt,
    page: "/invoices/:id",
    limit: 4,
    find: async (query) =>
      query ? toHits((await bridge.invoices.list({ q: query, limit: 4 })).invoices) : [],
  },
  {
    kind: "quote",
    section: "Quotes",
    icon: FileText,
    page: "/quotes/:id",
    limit: 4,
    find: async (query) =>
      query ? toHits((await bridge.quotes.list({ q: query, limit: 4 })).quotes) : [],
  },
  {
    kind: "document",
    section: "Documents",
    icon: FileSignature,
    page: "/documents/:id",
    limit: 4,
    find: async (query) => {
      if (!query) return [];
      const { requests } = await bridge.documents.requests.list({ q: query, limit: 4 });
      return requests.map(({ id, title, signer_names }) => ({
        id,
        name: title,
        note: signer_names,
      }));
    },
  },
  {
    kind: "campaign",
    section: "Campaigns",
    icon: Megaphone,
    page: "/campaigns/:id",
    limit: 4,
    find: async (query) => {
      if (!query) return [];
      const { campaigns } = await bridge.campaigns.list({ q: query, limit: 4 });
      return campaigns.map(({ id, name, status }) => ({ id, name, note: status }));
    },
  },
];

const toHits = (found: readonly BilledDocument[]): SearchHit[] =>
  found.map(({ id, number, customer_name, total, currency }) => ({
    id,
    name: number ?? "Draft",
    note: `${customer_name} · ${total.display} ${currency}`,
  }));

export const CREATE_DIALOGS = new Map<CreateKind, NewRecord["load"]>([
  ...RECORD_KINDS.flatMap(({ kind, create }): [CreateKind, NewRecord["load"]][] =>
    create ? [[kind, create.load]] : [],
  ),
  ["meeting", async () => (await import("../calendar/index.ts")).BookMeetingDialog],
]);
