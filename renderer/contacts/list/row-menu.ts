/** The context menu of a contact. */
import { ArrowRight, Mail, Phone, Trash2 } from "lucide-react";
import { toast } from "sonner";
import type { Contact } from "../../../bridge/contract/contacts.ts";
import { listedPhone } from "../../../domain/phone.ts";
import { copyToClipboard } from "../../ui/clipboard.ts";
import type { MenuItem } from "../../ui/menu.tsx";

export function contactRowMenu(
  contact: Contact,
  { open, remove }: { open: () => void; remove: () => void },
): MenuItem[] {
  const { email } = contact;
  const phone = listedPhone(contact);
  return [
    { label: "Open contact", icon: ArrowRight, onClick: open },
    { label: "Copy email", icon: Mail, disabled: !email, onClick: () => copy("Email", email) },
    { label: "Copy phone", icon: Phone, disabled: !phone, onClick: () => copy("Phone", phone) },
    { label: "Delete", icon: Trash2, danger: true, apart: true, onClick: remove },
  ];
}

async function copy(what: string, text: string | null): Promise<void> {
  if (await copyToClipboard(text ?? "")) toast(`${what} copied.`);
  else toast.error(`Couldn't copy ${what.toLowerCase()}.`);
}
