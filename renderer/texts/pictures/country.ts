/** Picture messages can only be sent between numbers in the US and Canada. */
import { readPhone } from "../../ui/phone.ts";

/** Accepts a number in any common format. */
export const isNorthAmerican = (phone: string): boolean => readPhone(phone).startsWith("+1");
