/** The people of an e-mail. */
import type { EmailMessage } from "../../../bridge/contract/email.ts";

/** The addresses of a stored list, whatever form its entries have. */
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

/** "Anna Maria Berg" gives "AB", "Anna" "AN"; without a name the address does. */
export function initialsFor(name: string | null, address: string | null): string {
  const words = (name ?? "").split(/\s+/).filter(Boolean);
  const [first = address || "?"] = words;
  const letters = words.length > 1 ? `${[...first][0]}${[...(words.at(-1) ?? "")][0]}` : first;
  return [...letters].slice(0, 2).join("").toUpperCase();
}

type Sent = Pick<EmailMessage, "direction" | "from_name" | "from_address">;

export const senderName = ({ direction, from_name, from_address }: Sent): string =>
  direction === "outbound" ? "You" : from_name || from_address || "(unknown sender)";
