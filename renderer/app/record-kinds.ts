/**
 * The kinds of record that can be found and begun from anywhere, one row each, in the order in which the search shows
 * them.
 */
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
  /** Above those found. */
  section: string;
  icon: IconType;
  /** Where choosing one leads; `:id` stands for it. */
  page: string;
  /** An empty query asks for those to begin with. */
  find: (query: string) => Promise<Found[]>;
  /** At most so many show. */
  limit: number;
  /** Shows only those that hold every word typed, also while newer ones are awaited. */
  byWords?: boolean;
  /** Without an answer for this kind nothing counts as searched. */
  needed?: boolean;
}

interface Creatable {
  kind: Exclude<CreateKind, "meeting">;
  create: NewRecord;
}

interface HasPageForNew {
  kind: "company" | "invoice" | "quote" | "document" | "campaign";
  create?: undefined;
}

export interface Found {
  id: string;
  name: string;
  note?: string | null;
  /** By what it is found besides its name; of a phone number the digits. */
  also?: string;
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
    byWords: true,
    needed: true,
    find: async (query) => {
      const found: (OfferedContact | Contact)[] = query
        ? await bridge.contacts.pick(query)
        : await bridge.contacts.list({ limit: 6 });
      // It brings the numbering plans of the world, which no window needs to open.
      const { formatPhone } = await import("../ui/phone.ts");
      return found.map((contact) => {
        const { id, company_name, email, phone, phone_secondary: second } = contact;
        const numbers = [phone, second].map((number) => number?.replace(/\D/g, ""));
        return {
          id,
          name: contactFullName(contact),
          // Tells two of one name apart.
          note: company_name || email || formatPhone(phone),
          also: [email, ...numbers].join(" "),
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
    byWords: true,
    needed: true,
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
        // Many a title comes back every week, for somebody else.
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
      query ? documents((await bridge.invoices.list({ q: query, limit: 4 })).invoices) : [],
  },
  {
    kind: "quote",
    section: "Quotes",
    icon: FileText,
    page: "/quotes/:id",
    limit: 4,
    find: async (query) =>
      query ? documents((await bridge.quotes.list({ q: query, limit: 4 })).quotes) : [],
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

const documents = (found: readonly BilledDocument[]): Found[] =>
  found.map(({ id, number, customer_name, total, currency }) => ({
    id,
    name: number ?? "Draft",
    note: `${customer_name} · ${total.display} ${currency}`,
  }));

/** What `createRecord` can begin: with records, a meeting at one of the user's open times. */
export const CREATE_DIALOGS = new Map<CreateKind, NewRecord["load"]>([
  ...RECORD_KINDS.flatMap(({ kind, create }): [CreateKind, NewRecord["load"]][] =>
    create ? [[kind, create.load]] : [],
  ),
  ["meeting", async () => (await import("../calendar/index.ts")).BookMeetingDialog],
]);
