import type { RestoreReply } from "../../../domain/api/data.ts";

interface RestoreMessage {
  message: string;
  isError: boolean;
  /** Names the tables that "Replace" has left unchanged. */
  keptNote?: string;
  /** Says that call recording is off now, because the user has to agree to it again. */
  recordingNote?: string;
}

export function restoreResultMessage(result: RestoreReply): RestoreMessage {
  const { imported, skipped, failed, errors, kept_tables, recording_off } = result;
  let message = `Restored ${rows(imported)}`;
  if (skipped) message += ` (${figure(skipped)} already there or empty)`;
  if (failed) {
    message += `. ${rows(failed)} could not be restored`;
    const reasons = errors.map(
      ({ table, rows, error }) => `${tableLabel(table)} (${figure(rows)}): ${error}`,
    );
    if (reasons.length > 0) message += ` - ${reasons.join("; ")}`;
  }
  const kept = kept_tables.map(tableLabel).join(", ");
  return {
    message: `${message}.`,
    isError: failed > 0,
    ...(kept && {
      keptNote: `Not replaced, because the backup does not hold them in full: ${kept}. What was there is still there.`,
    }),
    ...(recording_off && {
      recordingNote:
        "Calls were recorded before, and aren't any more. Switch Call recording on again under Settings → Preferences, once your customers know.",
    }),
  };
}

const figure = (count: number) => count.toLocaleString("en-US");
const rows = (count: number) => `${figure(count)} row${count === 1 ? "" : "s"}`;
const tableLabel = (table: string) => table.replaceAll("_", " ");
