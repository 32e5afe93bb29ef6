import { countSmsSegments } from "../../../domain/segments.ts";

/** Twilio's usual price for one segment of a message. */
export const SMS_SEGMENT_COST_USD = 0.0083;
const BULK_SMS_PER_MINUTE = 60;

export const costInDollars = (message: string, recipients: number): string =>
  `$${(recipients * countSmsSegments(message).segments * SMS_SEGMENT_COST_USD).toFixed(2)}`;

export const minutesFor = (recipients: number): number =>
  Math.max(1, Math.ceil(recipients / BULK_SMS_PER_MINUTE));
