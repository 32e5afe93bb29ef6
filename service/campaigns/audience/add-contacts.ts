/** Adds single contacts to a campaign, besides its rules. */
import type { RecipientsAdded } from "../../../domain/api/campaigns/audience.ts";
import { EDITABLE_STATUSES } from "../../../domain/api/campaigns/campaigns.ts";
import { refuse } from "../../core/refusal.ts";
import { type Tx, update } from "../../core/store/account.ts";
import { campaignById, letsPeopleWait } from "../campaigns.ts";
import { sendSoon } from "../sending/queue.ts";
import { enrolContacts } from "./enrol.ts";

export function addContacts(tx: Tx, id: string, contactIds: string[]): RecipientsAdded {
  const campaign = campaignById(tx, id);
  const { status, enrolment_mode, audience_filter, enrolled_at, is_over } = campaign;
  const isOngoing = status === "sending" && enrolment_mode === "ongoing";
  if (is_over || (!EDITABLE_STATUSES.includes(status) && !isOngoing)) {
    throw refuse(
      "CONFLICT",
      "This campaign has gone out and takes nobody in. Duplicate it instead.",
    );
  }
  const found = tx.all<{ id: string }>(
    "SELECT id FROM contacts WHERE id IN (SELECT value FROM json_each(?)) AND deleted_at IS NULL",
    JSON.stringify(contactIds),
  );
  const ids = found.map((contact) => contact.id);
  const include_contacts = [...new Set([...(audience_filter?.include_contacts ?? []), ...ids])];
  const filter = { all: [], ...audience_filter, include_contacts };
  update(tx, "campaigns", id, { audience_filter: JSON.stringify(filter) });
  if (enrolled_at || letsPeopleWait(campaign)) enrolContacts(tx, campaign, ids);
  if (isOngoing) sendSoon(tx, id);
  return { added: ids.length, skipped: new Set(contactIds).size - ids.length };
}
