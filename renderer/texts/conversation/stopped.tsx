/** In place of the field to write in: this contact gets no texts, and why. */
import { MessageCircleOff } from "lucide-react";
import type { Contact } from "../../../domain/api/contacts.ts";
import { apiClient } from "../../api/client.ts";
import { formatDateText } from "../../ui/dates.ts";
import { useLoad } from "../../ui/use-load.ts";

export function Stopped({ contact }: { contact: Pick<Contact, "id" | "first_name"> }) {
  const { id, first_name } = contact;
  const list = useLoad(async () => (await apiClient.smsOptOuts.list()).optouts, []);
  const entry = list.state === "there" && list.value.find((one) => one.contact_id === id);
  const name = first_name || "This contact";
  return (
    <p className="flex items-center gap-3 rounded-md bg-quiet px-4 py-3 text-second">
      <MessageCircleOff size={16} className="shrink-0" />
      {entry && entry.source === "stop_keyword"
        ? `${name} texted STOP on ${formatDateText(entry.opted_out_at)}. To get texts again, they text START.`
        : `${name} is on your do-not-text list, so nothing can be sent.`}
    </p>
  );
}
