/** Sends a text to many contacts, during the day and with its placeholders filled in for each. */
import { z } from "zod";
import type { BulkSmsResult } from "../../domain/api/texts.ts";
import { phoneKey, smsPhoneOf } from "../../domain/phone.ts";
import { daytimeFor } from "../../domain/quiet-hours.ts";
import { findContact } from "../contacts/contacts.ts";
import type { App } from "../core/area.ts";
import { idList, readBody, text } from "../core/http/read.ts";
import { schedule } from "../core/jobs/jobs.ts";
import { refuse } from "../core/refusal.ts";
import { typedPhone } from "../core/settings/country.ts";
import { accountZone } from "../core/settings/zone.ts";
import type { Account, Tx } from "../core/store/account.ts";
import { mapWithPauses } from "../core/store/chunks.ts";
import { runOnce } from "../core/store/once.ts";
import type { Db } from "../core/store/sqlite.ts";
import { writeWhenFree } from "../core/store/wait-until-free.ts";
import { uneditedPeople } from "../onboarding/example-people.ts";
import { senderFor } from "../phone/numbers.ts";
import { hasOptedOutOfTexts } from "../sending/do-not-contact.ts";
import { admitBulk } from "../sending/gate.ts";
import { idIfAny, senderProblem, textBody, timeIfAny, uniqueTime } from "./composing.ts";
import { addText } from "./texts.ts";
import { fillTemplate } from "./wording.ts";

const MAX_RECIPIENTS = 500;
const bulkRequest = z.object({
  contact_ids: idList.max(MAX_RECIPIENTS, `takes at most ${MAX_RECIPIENTS} contacts`),
  body: textBody.refine((typed) => typed.trim(), "is missing"),
  from_number_id: idIfAny,
  scheduled_send_at: timeIfAny,
  request_id: text(100).optional(),
});
type BulkRequest = z.output<typeof bulkRequest>;

export function bulkRoutes(app: App): void {
  app.post("/sms-messages/bulk", async (c) => {
    const reply = await sendBulk(c.var.account, await readBody(c, bulkRequest));
    return c.json(reply satisfies BulkSmsResult, 201);
  });
}

/** Filling in the placeholders takes long, so it is done with pauses, before the transaction. */
async function sendBulk(account: Account, request: BulkRequest): Promise<BulkSmsResult> {
  const examples = uneditedPeople(account);
  const drafts = await mapWithPauses(new Set(request.contact_ids), (id) =>
    draftFor(account, request, id, examples),
  );
  return writeWhenFree(account, (tx) =>
    runOnce(tx, request.request_id, () => queueAll(tx, request, drafts)),
  );
}

interface BulkText {
  contact_id: string;
  to: string;
  body: string;
  from_number: string | null;
  /** Why the contact gets no text. */
  reason?: string;
}

function draftFor(
  db: Db,
  { body, from_number_id }: BulkRequest,
  contact_id: string,
  examples: ReadonlySet<string>,
): BulkText {
  const skipped = (reason: string) => ({ contact_id, to: "", body: "", from_number: null, reason });
  const contact = findContact(db, contact_id);
  if (!contact) return skipped("No longer there");
  const to = typedPhone(db, smsPhoneOf(contact) ?? "");
  if (!to) return skipped("No phone number that can get texts");
  if (examples.has(contact_id)) return skipped("An example, and no real person");
  if (hasOptedOutOfTexts(db, contact_id)) return skipped("Asked to get no texts");
  const sender = senderFor(db, from_number_id, contact.preferred_twilio_number_id);
  const from_number = sender?.phone_number ?? null;
  return { contact_id, to, body: fillTemplate(db, body, contact_id), from_number };
}

function queueAll(
  tx: Tx,
  { body, scheduled_send_at }: BulkRequest,
  drafts: BulkText[],
): BulkSmsResult {
  const problem = senderProblem(tx);
  if (problem) throw refuse("NO_PHONE_NUMBER", problem);
  admitBulk(tx, "text");
  const zone = accountZone(tx);
  // Texts of a bulk send are found by their common `created_at`.
  const created_at = uniqueTime(tx);
  const wanted = scheduled_send_at ?? tx.now;
  const result: BulkSmsResult = { queued: 0, skipped: [], waiting_for_morning: 0 };
  const usedNumbers = new Set<string>();

  for (const { reason, ...draft } of drafts) {
    const skip = (reason: string) => result.skipped.push({ contact_id: draft.contact_id, reason });
    const key = phoneKey(draft.to);
    if (reason) skip(reason);
    else if (usedNumbers.has(key)) skip("Same number as another recipient");
    else if (!draft.body.trim()) skip("Nothing to say once it is filled in");
    else {
      usedNumbers.add(key);
      const dueAt = daytimeFor(draft.to, wanted, zone);
      const waits = dueAt !== wanted;
      const isLater = waits || Boolean(scheduled_send_at);
      const id = addText(tx, {
        contact_id: draft.contact_id,
        direction: "outbound",
        body: draft.body,
        template: body,
        from_number: draft.from_number,
        to_number: draft.to,
        status: isLater ? "scheduled" : "queued",
        scheduled_send_at: isLater ? dueAt : null,
        created_at,
      });
      schedule(tx, { kind: "texts.bulk", key: id, dueAt, payload: { id, isPlanned: true } });
      result.queued++;
      if (waits) result.waiting_for_morning++;
    }
  }
  return result;
}
