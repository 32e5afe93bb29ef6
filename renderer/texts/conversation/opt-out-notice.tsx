/**
 * Replaces the composer with a note if this number is on the do-not-text list. If the contact has only opted out with
 * another number, the composer stays.
 */
import { MessageCircleOff } from "lucide-react";
import type { ReactNode } from "react";
import type { Contact } from "../../../domain/api/contacts.ts";
import { phoneKey } from "../../../domain/phone.ts";
import { apiClient } from "../../api/client.ts";
import { formatDateText } from "../../ui/dates.ts";
import { useLoad } from "../../ui/use-load.ts";

interface OptOutNoticeProps {
  contact: Pick<Contact, "first_name">;
  phone: string | null;
  /** The composer. */
  children: ReactNode;
}

export function OptOutNotice({ contact, phone, children }: OptOutNoticeProps) {
  const list = useLoad(async () => (await apiClient.smsOptOuts.list()).optouts, []);
  if (list.state === "loading") return <div className="h-25" />;
  const isSameNumber = (number: string) => phoneKey(number) === phoneKey(phone);
  const entry =
    list.state === "loaded" && list.value.find(({ phone_number }) => isSameNumber(phone_number));
  if (list.state === "loaded" && !entry) return children;
  const name = contact.first_name || "This contact";
  return (
    <p className="flex items-center gap-3 rounded-md bg-quiet px-4 py-3 text-second">
      <MessageCircleOff size={16} className="shrink-0" />
      {entry && entry.source === "stop_keyword"
        ? `${name} texted STOP on ${formatDateText(entry.opted_out_at)}. To get texts again, they text START.`
        : `${name} is on your do-not-text list, so nothing can be sent.`}
    </p>
  );
}
