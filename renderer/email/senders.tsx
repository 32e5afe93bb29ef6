import type { EmailAccount } from "../../bridge/contract/email.ts";
import type { SendAsRecord } from "../../domain/api/email.ts";
import { apiClient } from "../api/client.ts";
import { SelectInput } from "../ui/input.tsx";

export interface Sender {
  key: string;
  accountId: string;
  /** Empty for the mailbox's own address. */
  fromEmail: string;
  label: string;
  canTrack: boolean;
}

/** Lists the own address of each mailbox before its other addresses. */
function sendersOf(mailboxes: readonly EmailAccount[], aliases: readonly SendAsRecord[]): Sender[] {
  return mailboxes.flatMap(({ id, email, display_name, can_track: canTrack }) => [
    {
      key: `${id}::`,
      accountId: id,
      fromEmail: "",
      label: senderLabel(email, display_name),
      canTrack,
    },
    ...aliases
      .filter(({ account_id }) => account_id === id)
      .map((alias) => ({
        key: `${id}::${alias.email_address}`,
        accountId: id,
        fromEmail: alias.email_address,
        label: `${senderLabel(alias.email_address, alias.display_name)} · via ${email}`,
        canTrack,
      })),
  ]);
}

const senderLabel = (email: string, name: string | null) => (name ? `${name} <${email}>` : email);

export async function loadSenders(): Promise<Sender[]> {
  const [mailboxes, aliases] = await Promise.all([
    apiClient.email.mailboxes(),
    apiClient.email.sendAs.list().catch(() => []),
  ]);
  return sendersOf(mailboxes, aliases);
}

interface SenderSelectProps {
  senders: readonly Sender[];
  value: Sender | undefined;
  onChange: (sender: Sender) => void;
  disabled?: boolean;
}

export const SenderSelect = ({ senders, value, onChange, disabled }: SenderSelectProps) => (
  <SelectInput
    aria-label="From"
    value={value?.key}
    disabled={disabled}
    onChange={({ target }) => {
      const sender = senders.find(({ key }) => key === target.value);
      if (sender) onChange(sender);
    }}
  >
    {senders.map(({ key, label }) => (
      <option key={key} value={key}>
        {label}
      </option>
    ))}
  </SelectInput>
);
