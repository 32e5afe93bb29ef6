import type { EmailMessage } from "../../../bridge/contract/email.ts";

/** Reads a stored list of addresses. Its entries can be texts or objects. */
export function parseAddressList(json: string | null | undefined): string[] {
  try {
    const list: unknown = JSON.parse(json || "[]");
    if (!Array.isArray(list)) return [];
    return list.map(addressOf).filter(Boolean);
  } catch {
    return [];
  }
}

function addressOf(entry: unknown): string {
  const { email, address } = Object(entry);
  const found = typeof entry === "string" ? entry : (email ?? address);
  return typeof found === "string" ? found.trim() : "";
}

/** Returns "AB" for "Anna Maria Berg", and "AN" for "Anna". Without a name, uses the address. */
export function initialsFor(name: string | null, address: string | null): string {
  const words = (name ?? "").split(/\s+/).filter(Boolean);
  const [first = address || "?"] = words;
  const initials = words.length > 1 ? `${[...first][0]}${[...(words.at(-1) ?? "")][0]}` : first;
  return [...initials].slice(0, 2).join("").toUpperCase();
}

type Sender = Pick<EmailMessage, "direction" | "from_name" | "from_address">;

export const senderName = ({ direction, from_name, from_address }: Sender): string =>
  direction === "outbound" ? "You" : from_name || from_address || "(unknown sender)";

/** Names everybody who wrote or got the email, for a tooltip. */
export function peopleIn(message: EmailMessage): string {
  const { from_address, to_addresses, cc_addresses, bcc_addresses } = message;
  const lines = [
    ["From", from_address ? [from_address] : []],
    ["To", parseAddressList(to_addresses)],
    ["Cc", parseAddressList(cc_addresses)],
    ["Bcc", parseAddressList(bcc_addresses)],
  ] as const;
  return lines
    .filter(([, people]) => people.length > 0)
    .map(([label, people]) => `${label}: ${people.join(", ")}`)
    .join("\n");
}
