import type { ResendStatus } from "../../../domain/api/campaigns/sending.ts";
import { apiClient } from "../../api/client.ts";

export interface CampaignSender extends ResendStatus {
  /** The addresses whose emails Halvery reads, in lower case. Null if they couldn't be loaded. */
  readAddresses: string[] | null;
}

export async function loadSender(): Promise<CampaignSender> {
  const [status, readAddresses] = await Promise.all([
    resendStatus(),
    loadReadAddresses().catch(() => null),
  ]);
  return { ...status, readAddresses };
}

/** Asks Resend again, because a domain may have been verified since. */
async function resendStatus(): Promise<ResendStatus> {
  const status = await apiClient.resend.status();
  if (!status.connected || status.domain_verified) return status;
  await apiClient.resend.domains().catch(() => {});
  return apiClient.resend.status();
}

async function loadReadAddresses(): Promise<string[]> {
  const { accounts, sendAs } = apiClient.email;
  const [mailboxes, aliases] = await Promise.all([accounts(), sendAs.list()]);
  return [...mailboxes, ...aliases].map(({ email_address }) => email_address.toLowerCase());
}
