/** Suggests the mailbox that the user most likely wants to send from, until the user picks another. */
import { useState } from "react";
import { apiClient } from "../../api/client.ts";
import { useLoad } from "../../ui/use-load.ts";
import { loadSenders, type Sender } from "../senders.tsx";

interface Hints {
  accountId?: string | null;
  /** The recipient. */
  contactId?: string | null;
  address?: string;
  /** The sender of a stored draft. */
  fromEmail?: string | null;
}

const LAST_ACCOUNT_STORAGE_KEY = "hv_v2_compose_last_account";

export const rememberMailbox = ({ accountId }: Sender): void =>
  localStorage.setItem(LAST_ACCOUNT_STORAGE_KEY, accountId);

export function useSender(hints: Hints) {
  const { accountId, contactId, address, fromEmail } = hints;
  const [picked, pickSender] = useState<Sender | null>(null);
  const load = useLoad(async () => {
    const senders = await loadSenders();
    const mailbox = await likelyMailbox(senders, hints);
    const candidates = senders.filter((sender) => sender.accountId === mailbox);
    const alias = fromEmail?.trim().toLowerCase();
    const suggested =
      candidates.find((sender) => sender.fromEmail.toLowerCase() === alias) ?? candidates[0];
    return { senders, suggested };
  }, [accountId, contactId, address, fromEmail]);
  const { senders, suggested } =
    load.state === "loaded" ? load.value : { senders: [], suggested: undefined };
  return {
    senders,
    sender: picked ?? suggested,
    pickSender,
    isOtherSender: picked !== null && picked.key !== suggested?.key,
  };
}

async function likelyMailbox(
  senders: readonly Sender[],
  hints: Hints,
): Promise<string | undefined> {
  const ids = [...new Set(senders.map((sender) => sender.accountId))];
  const { accountId, contactId, address } = hints;
  let preferred = accountId ?? null;
  if (!preferred && ids.length > 1) {
    if (contactId || address) {
      const person = { contact_id: contactId, email: address };
      const used = await apiClient.email.lastUsedAccount(person).catch(() => null);
      preferred = used?.account_id ?? null;
    }
    preferred ??= localStorage.getItem(LAST_ACCOUNT_STORAGE_KEY);
  }
  return ids.find((id) => id === preferred) ?? ids[0];
}
