/** What the frame asks of areas that are still being built. Each line leaves when the contract has the operation. */
import { bridge } from "./forward.ts";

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

interface Coming {
  contacts: {
    list(request: { limit: number }): Promise<ContactHit[]>;
    search(query: string): Promise<ContactHit[]>;
  };
  companies: { search(query: string): Promise<CompanyHit[]> };
  tasks: {
    overdueCount(): Promise<number>;
    search(query: string, limit: number): Promise<TaskHit[]>;
  };
  email: { unreadCount(): Promise<number>; isConfigured(): Promise<boolean> };
  invoiceSettings: { get(): Promise<{ settings: { default_currency: string } }> };
}

export const coming = bridge as unknown as Coming;
