/**
 * Why something stopped or wasn't sent. The code is stored in the column `problem_code`, next to the message for the
 * user. Programs have to check the code, because the message can change at any time.
 */
export type ProblemCode =
  /** The message may have arrived. If it is sent again, somebody may get it twice. */
  | "MAYBE_SENT"
  /** The planned time has passed, so the message is sent only if the user asks for it. */
  | "TOO_LATE"
  /** No provider accepted the campaign's messages for half a day, so it continues only if the user asks for it. */
  | "STOOD_STILL"
  /** The contact was merged with another one for whom the same workflow continues. */
  | "MERGED"
  /** The customer of a repeating invoice had been deleted when the next invoice was due. */
  | "CUSTOMER_GONE"
  /** Repeating invoices wait until the user confirms their next number. */
  | "NUMBER_UNSURE";
