/** What the frame asks of areas that are still being built. Each line leaves when the contract has the operation. */
import { bridge } from "./forward.ts";
import type { AddressOperations } from "./records.ts";

export interface ContactHit {
  id: string;
  first_name: string;
  last_name: string | null;
  company_name?: string | null;
}

export interface CompanyHit {
  id: string;
  name: string;
  city: string | null;
}

export interface TaskHit {
  id: string;
  title: string;
  due_at: string | null;
}

interface Tagged {
  tags?: { id: string }[];
}

type Call = (...args: unknown[]) => Promise<unknown>;

interface Coming {
  contacts: {
    list(request: { limit: number }): Promise<ContactHit[]>;
    search(query: string): Promise<ContactHit[]>;
    get(id: string): Promise<Tagged | null>;
  };
  companies: {
    search(query: string): Promise<CompanyHit[]>;
    get(id: string): Promise<Tagged | null>;
  };
  contactConsent: Record<"get" | "set" | "clear", Call>;
  contactAddresses: AddressOperations;
  companyAddresses: AddressOperations;
  recentlyDeleted: Record<"list" | "restore" | "restoreDelete", Call>;
  tasks: {
    overdueCount(): Promise<number>;
    search(query: string, limit: number): Promise<TaskHit[]>;
  };
  email: { unreadCount(): Promise<number>; isConfigured(): Promise<boolean> };
  timeEntries: Record<
    | "list"
    | "running"
    | "summary"
    | "start"
    | "stop"
    | "create"
    | "update"
    | "delete"
    | "unbill"
    | "bill"
    | "lines",
    Call
  >;
  frontdesk: { numbers(): Promise<{ numbers: unknown[] }> };
  invoiceSettings: { get(): Promise<{ settings: { default_currency: string } }> };
}

export const coming = bridge as unknown as Coming;
