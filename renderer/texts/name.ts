/** How the other side of a conversation is called. */
import type { SmsThread } from "../../bridge/contract/texts.ts";
import { formatPhone } from "../ui/phone.ts";

type Other = Pick<SmsThread, "first_name" | "last_name" | "phone">;

export const threadName = ({ first_name, last_name, phone }: Other): string =>
  `${first_name ?? ""} ${last_name ?? ""}`.trim() || formatPhone(phone) || "Unknown number";
