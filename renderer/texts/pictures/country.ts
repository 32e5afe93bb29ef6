/** Picture messages only travel within the North American numbering plan's first countries. */
import { readPhone } from "../../ui/phone.ts";

/** Whether it is a US or Canadian number, however it is written. */
export const isNorthAmerican = (phone: string): boolean => readPhone(phone).startsWith("+1");
