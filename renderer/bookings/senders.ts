/** The addresses from which booking emails can be sent. */
export interface SenderOption {
  value: string;
  label: string;
}

interface Address {
  email_address: string;
  display_name: string | null;
}

interface Senders {
  /** The addresses of the connected mailboxes, and their aliases. */
  addresses: readonly Address[];
  resend?: string | null;
  /** The address of the service. Null if it has no mail server, as on the user's own computer. */
  serviceAddress: string | null;
}

/**
 * Lists each address once, even if it is written differently. A chosen address that is no longer connected comes last.
 */
export function senderOptions(
  chosen: string,
  { addresses, resend, serviceAddress }: Senders,
): SenderOption[] {
  const fallbackText = serviceAddress ? ", otherwise Halvery’s address" : "";
  const byValue = new Map([["auto", `Automatic — your own email if connected${fallbackText}`]]);
  for (const { email_address, display_name } of addresses) {
    const key = email_address.trim().toLowerCase();
    const value = `smtp:${key}`;
    if (!key || byValue.has(value)) continue;
    byValue.set(value, display_name ? `${display_name} <${email_address}>` : email_address);
  }
  if (resend) byValue.set("resend", `${resend} (through Resend)`);
  if (serviceAddress || chosen === "halvery") {
    byValue.set("halvery", `Halvery’s address (${serviceAddress ?? "no mail server yet"})`);
  }
  if (!byValue.has(chosen)) {
    const address = chosen === "resend" ? "Resend" : chosen.replace(/^smtp:/, "");
    const replacement = serviceAddress ? ", so Halvery’s address is used" : "";
    byValue.set(chosen, `${address} — not connected any more${replacement}`);
  }
  return [...byValue].map(([value, label]) => ({ value, label }));
}
