/** The addresses that can write to people who book. */
export interface SenderOption {
  value: string;
  label: string;
}

interface Address {
  email_address: string;
  display_name: string | null;
}

/** Each address once, however it is written; one that is chosen but no longer there stands last. */
export function senderOptions(
  chosen: string,
  addresses: readonly Address[],
  ownSender: string | null,
): SenderOption[] {
  const byValue = new Map([
    ["auto", "Automatic — your own email if connected, otherwise Halvery’s address"],
  ]);
  for (const { email_address, display_name } of addresses) {
    const key = email_address.trim().toLowerCase();
    const value = `smtp:${key}`;
    if (!key || byValue.has(value)) continue;
    byValue.set(value, display_name ? `${display_name} <${email_address}>` : email_address);
  }
  byValue.set("halvery", `Halvery’s address (${ownSender ?? "no mail server yet"})`);
  if (!byValue.has(chosen)) {
    const address = chosen.replace(/^smtp:/, "");
    byValue.set(chosen, `${address} — not connected any more, so Halvery’s address is used`);
  }
  return [...byValue].map(([value, label]) => ({ value, label }));
}
