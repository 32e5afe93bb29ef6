/** The addresses that a document can come from. */
import type { SendBody } from "../../../domain/api/billing/documents.ts";
import { apiClient } from "../../api/client.ts";

export interface SenderChoice {
  key: string;
  label: string;
  hint: string;
  email: string;
  via: NonNullable<SendBody["send_via"]>;
}

/** Its own addresses first, each once, and the service's at the end. */
export async function loadSenders(
  ownSender: string | null,
): Promise<{ options: SenderChoice[]; isPartial: boolean }> {
  const [mailboxes, aliases] = await Promise.allSettled([
    apiClient.email.accounts(),
    apiClient.email.sendAs.list(),
  ]);
  const byKey = new Map<string, SenderChoice>();
  for (const [source, hint] of [
    [mailboxes, "Your connected mailbox"],
    [aliases, "Send-as address"],
  ] as const) {
    for (const { email_address: email, display_name } of source.status === "fulfilled"
      ? source.value
      : []) {
      const key = `smtp:${email.toLowerCase()}`;
      const label = display_name ? `${display_name} <${email}>` : email;
      if (!byKey.has(key)) byKey.set(key, { key, label, hint, email, via: "smtp" });
    }
  }
  if (ownSender) {
    byKey.set("halvery", {
      key: "halvery",
      label: `Halvery’s address (${ownSender})`,
      hint: "Shows as “your name via Halvery”. Replies go to your login email.",
      email: ownSender,
      via: "halvery",
    });
  }
  return {
    options: [...byKey.values()],
    isPartial: [mailboxes, aliases].some(({ status }) => status === "rejected"),
  };
}
