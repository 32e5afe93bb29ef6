/** What the frame asks of areas that are still being built. Each line leaves when the contract has the operation. */
import { bridge } from "./forward.ts";

type Call = (...args: unknown[]) => Promise<unknown>;

interface Coming {
  email: { unreadCount(): Promise<number>; isConfigured(): Promise<boolean> };
  frontdesk: { numbers(): Promise<{ numbers: unknown[] }> };
  invoiceSettings: { get(): Promise<{ settings: { default_currency: string } }> };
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
}

export const coming = bridge as unknown as Coming;
