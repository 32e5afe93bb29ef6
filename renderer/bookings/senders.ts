/** The addresses that can write to people who book. */
export interface SenderOption {
  value: string;
  label: string;
}

interface Address {
  email_address: string;
  display_name: string | null;
}

interface Senders {
  /** Of mailboxes, and those that they may send as. */
  addresses: readonly Address[];
  resend?: string | null;
  /** Of the service; none without a mail server, as on one's own computer. */
  own: string | null;
}

/** Each address once, however it is written; one that is chosen but no longer there stands last. */
export function senderOptions(chosen: string, { addresses, resend, own }: Senders): SenderOption[] {
  const otherwise = own ? ", otherwise Halvery’s address" : "";
  const byValue = new Map([["auto", `Automatic — your own email if connected${otherwise}`]]);
  for (const { email_address, display_name } of addresses) {
    const key = email_address.trim().toLowerCase();
    const value = `smtp:${key}`;
    if (!key || byValue.has(value)) continue;
    byValue.set(value, display_name ? `${display_name} <${email_address}>` : email_address);
  }
  if (resend) byValue.set("resend", `${resend} (through Resend)`);
  if (own || chosen === "halvery") {
    byValue.set("halvery", `Halvery’s address (${own ?? "no mail server yet"})`);
  }
  if (!byValue.has(chosen)) {
    const address = chosen === "resend" ? "Resend" : chosen.replace(/^smtp:/, "");
    const instead = own ? ", so Halvery’s address is used" : "";
    byValue.set(chosen, `${address} — not connected any more${instead}`);
  }
  return [...byValue].map(([value, label]) => ({ value, label }));
}
