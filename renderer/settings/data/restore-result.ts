/** What a restore has done, in words. */
import type { RestoreReply } from "../../../domain/api/data.ts";

interface RestoreMessage {
  message: string;
  isError: boolean;
  /** What a replace has left as it was. */
  kept?: string;
  /** What has to be agreed to anew. */
  off?: string;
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
      kept: `Not replaced, because the backup does not hold them in full: ${kept}. What was there is still there.`,
    }),
    ...(recording_off && {
      off: "Calls were recorded before, and aren't any more. Switch Call recording on again under Settings → Preferences, once your customers know.",
    }),
  };
}

const figure = (count: number) => count.toLocaleString("en-US");
const rows = (count: number) => `${figure(count)} row${count === 1 ? "" : "s"}`;
const tableLabel = (table: string) => table.replaceAll("_", " ");
