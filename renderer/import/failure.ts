import { NO_REPLY } from "../../bridge/contract/import.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";

export interface ImportFailure {
  /** Says whether anything was imported. */
  outcome: string;
  reason: string;
}

export function importFailure(failure: unknown): ImportFailure {
  return {
    outcome:
      Object(failure).code === NO_REPLY
        ? "Some of the file may have been imported."
        : "Nothing was imported.",
    reason: cleanErrorMessage(failure, "The import did not go through."),
  };
}
