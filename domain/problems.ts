/**
 * Why something stopped or didn't go out, for the program. It is stored in the column `problem_code`, beside the sentence
 * that the user reads. Decide by the code: the sentence may be reworded at any time.
 */
export type ProblemCode =
  /** It was handed over, and nobody knows whether it has arrived. Sent again, somebody may get it twice. */
  | "MAYBE_SENT"
  /** Its time has passed unused, so it goes out only when the user says so. */
  | "TOO_LATE"
  /** Nobody took the campaign's messages for half a day, so it goes on only when the user says so. */
  | "STOOD_STILL"
  /** The run's contact was merged with somebody for whom the same workflow goes on. */
  | "MERGED"
  /** The customer of a repeating invoice was deleted when the next one was due. */
  | "CUSTOMER_GONE"
  /** Repeating invoices wait until the user confirms their next number. */
  | "NUMBER_UNSURE";
