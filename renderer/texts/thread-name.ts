import type { SmsThread } from "../../bridge/contract/texts.ts";
import { formatPhone } from "../ui/phone.ts";

type Person = Pick<SmsThread, "first_name" | "last_name" | "phone">;

export const threadName = ({ first_name, last_name, phone }: Person): string =>
  `${first_name ?? ""} ${last_name ?? ""}`.trim() || formatPhone(phone) || "Unknown number";
