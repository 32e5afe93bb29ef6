/** Chooses the mailbox that a letter most likely comes from, until the user picks another. */
import { useState } from "react";
import { apiClient } from "../../api/client.ts";
import { useLoad } from "../../ui/use-load.ts";
import { loadSenders, type Sender } from "../senders.tsx";

interface Hints {
  accountId?: string | null;
  /** Whom it goes to. */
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
    const own = senders.filter((sender) => sender.accountId === mailbox);
    const alias = fromEmail?.trim().toLowerCase();
    const first = own.find((sender) => sender.fromEmail.toLowerCase() === alias) ?? own[0];
    return { senders, first };
  }, [accountId, contactId, address, fromEmail]);
  const { senders, first } =
    load.state === "loaded" ? load.value : { senders: [], first: undefined };
  return {
    senders,
    sender: picked ?? first,
    pickSender,
    isOtherSender: picked !== null && picked.key !== first?.key,
  };
}

async function likelyMailbox(
  senders: readonly Sender[],
  hints: Hints,
): Promise<string | undefined> {
  const ids = [...new Set(senders.map((sender) => sender.accountId))];
  const { accountId, contactId, address } = hints;
  let wanted = accountId ?? null;
  if (!wanted && ids.length > 1) {
    if (contactId || address) {
      const person = { contact_id: contactId, email: address };
      const used = await apiClient.email.lastUsedAccount(person).catch(() => null);
      wanted = used?.account_id ?? null;
    }
    wanted ??= localStorage.getItem(LAST_ACCOUNT_STORAGE_KEY);
  }
  return ids.find((id) => id === wanted) ?? ids[0];
}
