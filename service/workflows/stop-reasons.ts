/** Finds the reason to end a run at its wait. */
import type { StopIf } from "../../domain/api/workflows.ts";
import { loadContact } from "../contacts/contacts.ts";
import type { Tx } from "../core/store/account.ts";
import { hasMeetingSince, hasWrittenSince } from "../sending/answers.ts";
import type { Run } from "./runs.ts";
import { contactOf } from "./steps/context.ts";
import { recordOf, valuesOf } from "./values.ts";

/** Returns why the run should end at its wait, as a sentence. */
export function stopReason(
  db: Tx,
  run: Run,
  { reply, meeting, optout }: StopIf,
): string | undefined {
  if (run.entity_id && !recordOf(db, run)) return "The record that it was about was deleted.";
  const id = contactOf({ values: valuesOf(db, run) });
  if (!id) return undefined;
  const { created_at: since } = run;
  if (reply && hasWrittenSince(db, id, since)) return "They replied.";
  if (meeting && hasMeetingSince(db, id, since)) return "They booked a meeting.";
  const hasOptedOut = () => loadContact(db, id).unsubscribed_channels.length > 0;
  return optout && hasOptedOut() ? "They opted out." : undefined;
}
