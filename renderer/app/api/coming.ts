/** What the frame asks of areas that are still being built. Each line leaves when the contract has the operation. */
import { bridge } from "./forward.ts";

interface Coming {
  tasks: { overdueCount(): Promise<number> };
  email: { unreadCount(): Promise<number>; isConfigured(): Promise<boolean> };
  invoiceSettings: { get(): Promise<{ settings: { default_currency: string } }> };
}

export const coming = bridge as unknown as Coming;
