/** Queues the next message for one recipient, or stores why they don't get it. */
import type { ContactRecord } from "../../../domain/api/contacts.ts";
import { isEmailAddress } from "../../../domain/email-text.ts";
import { smsPhoneOf } from "../../../domain/phone.ts";
import { fillTemplateVariables } from "../../../domain/placeholders.ts";
import { openDaytimeFor } from "../../../domain/quiet-hours.ts";
import { privateToken } from "../../core/guests/private-links.ts";
import type { Refusal } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { typedPhone } from "../../core/settings/country.ts";
import { accountZone } from "../../core/settings/zone.ts";
import { insert, type Tx } from "../../core/store/account.ts";
import { actingAs } from "../../core/store/acting.ts";
import {
  hasOptedOutOfTexts,
  isNumberOptedOut,
  isSuppressed,
} from "../../sending/do-not-contact.ts";
import { ENOUGH_FOR_STRANGERS, mayWriteToStranger } from "../../sending/gate.ts";
import { isStranger } from "../../sending/strangers.ts";
import { writeText } from "../../texts/composing.ts";
import { hasDuplicateGotStep } from "../audience/duplicates.ts";
import type { SentCampaign } from "../campaigns.ts";
import { nextMidnight, remainingToday } from "../resend/caps.ts";
import { unsubscribeLink } from "../unsubscribing/links.ts";
import { buildEmail, contactToFill, prepareTemplate, senderValues } from "./build-email.ts";
import { type Obstacles, whyHeldUp } from "./held-up.ts";
import { assertCanText } from "./ready.ts";
import {
  markRecipientCancelled,
  markRecipientFailed,
  type Recipient,
  skipStep,
} from "./recipients.ts";
import { contentFor, nextStep, type Step, stepsOf } from "./steps.ts";
import type { BatchEmail } from "./stored-batches.ts";

export interface SendRound {
  tx: Tx;
  service: Service;
  campaign: SentCampaign;
  emails: BatchEmail[];
  texts: number;
  /** How many more emails each domain may send today. */
  quotas: Map<string, number>;
  /** Set if the campaign's hours or the daily limit allow no emails before this time. */
  emailsWaitUntil?: string;
  obstacles: Obstacles;
  /** Why somebody who is due has to wait. */
  heldUpBy?: Refusal;
  templates: Map<string, ReturnType<typeof prepareTemplate>>;
}

/** Skips a message. In a series the next steps still follow, because somebody who wants no texts may want emails. */
export function skipRecipient(round: SendRound, recipient: Recipient, step: Step, why: string) {
  const { tx, campaign } = round;
  if (recipient.failed_step === step.id) markRecipientFailed(tx, recipient, step.id, why);
  else if (staysInSeries(round, recipient, step)) skipStep(tx, campaign, recipient, step);
  else markRecipientCancelled(tx, recipient, why);
}

/**
 * Returns whether the recipient stays in the series after this step. Recipients who got nothing until its end don't. A
 * retry that is skipped has failed again.
 */
function staysInSeries(
  { campaign }: SendRound,
  { sent_at, done, failed_step }: Recipient,
  { id }: Step,
): boolean {
  if (failed_step === id) return false;
  const steps = stepsOf(campaign);
  const hasMore = nextStep(steps, [...done, id]) !== undefined && !campaign.is_over;
  return steps.length > 1 && (sent_at !== null || hasMore);
}

const UNWANTED = "They asked to get no more of these.";
const SAME_PERSON = "Another contact with the same address got it.";

/** Marks a message as failed. In a series the next steps still follow, maybe by the other channel. */
function markUnreachable(round: SendRound, recipient: Recipient, step: Step, why: string) {
  const { tx, campaign } = round;
  if (staysInSeries(round, recipient, step)) skipStep(tx, campaign, recipient, step);
  else markRecipientFailed(tx, recipient, step.id, why);
}

/**
 * Returns false if the limit for strangers is reached. Contacts who existed before the campaign started were chosen by
 * the user. Newer ones may have added themselves by a form.
 */
function isWithinStrangerLimit(
  { tx, campaign }: SendRound,
  contact: ContactRecord,
  channel: "text" | "campaign email",
) {
  const { send_started_at: startedAt } = campaign;
  const isNewContact = startedAt !== null && contact.created_at > startedAt;
  return !isNewContact || !isStranger(tx, contact.id) || mayWriteToStranger(tx, channel);
}

/** The recipient stays due. */
function isHeldUp(round: SendRound, step: Step, contact: ContactRecord): boolean {
  const refusal = whyHeldUp(round.obstacles, step, contact);
  round.heldUpBy ??= refusal;
  return refusal !== undefined;
}

export function queueEmail(
  round: SendRound,
  recipient: Recipient,
  step: Step,
  contact: ContactRecord,
) {
  const { tx, service, campaign, emails, quotas, templates } = round;
  const email = contact.email?.trim() ?? "";
  if (!isEmailAddress(email)) {
    return markUnreachable(round, recipient, step, "The contact has no email address any more.");
  }
  if (isSuppressed(tx, email)) return skipRecipient(round, recipient, step, UNWANTED);
  const isQueued = emails.some((queued) => queued.step === step.id && isTo(queued.mail, email));
  if (isQueued || hasDuplicateGotStep(tx, recipient, step.id, "email", email)) {
    return skipRecipient(round, recipient, step, SAME_PERSON);
  }

  const key = `${step.id} ${step.index === 0 ? recipient.variant_id : ""}`;
  const template =
    templates.get(key) ??
    prepareTemplate(service, tx, contentFor(campaign, step, recipient.variant_id));
  templates.set(key, template);
  const unsubscribe = unsubscribeLink(service, tx, tx.userId, { id: recipient.id, address: email });
  if (!unsubscribe)
    return markUnreachable(round, recipient, step, "There is no way to unsubscribe.");
  const { mail, domain } = buildEmail(tx, template, {
    email,
    contact: contactToFill(tx, contact.id),
    unsubscribe,
    reader: privateToken(service, "form", tx.userId, recipient.id),
  });
  const left = quotas.get(domain) ?? remainingToday(tx, new Date(tx.now), domain);
  if (left <= 0) {
    round.emailsWaitUntil = nextMidnight(tx, new Date(tx.now));
    return;
  }
  if (isHeldUp(round, step, contact)) return;
  if (!isWithinStrangerLimit(round, contact, "campaign email")) {
    return markUnreachable(round, recipient, step, ENOUGH_FOR_STRANGERS);
  }
  quotas.set(domain, left - 1);
  emails.push({ recipient: recipient.id, step: step.id, domain, mail });
}

const isTo = ({ to }: { to: string[] }, email: string) =>
  to.some((address) => address.toLowerCase() === email.toLowerCase());

export function queueText(
  round: SendRound,
  recipient: Recipient,
  step: Step,
  contact: ContactRecord,
) {
  const { tx, campaign } = round;
  const to = typedPhone(tx, smsPhoneOf(contact) ?? "");
  if (!to)
    return markUnreachable(round, recipient, step, "The contact has no phone number for texts.");
  if (isNumberOptedOut(tx, to) || hasOptedOutOfTexts(tx, contact.id)) {
    return skipRecipient(round, recipient, step, UNWANTED);
  }
  if (hasDuplicateGotStep(tx, recipient, step.id, "sms", to)) {
    return skipRecipient(round, recipient, step, SAME_PERSON);
  }
  const time = openDaytimeFor(to, tx.now, accountZone(tx), campaign.sending_window);
  if (time !== tx.now) {
    tx.run("UPDATE campaign_recipients SET due_at = ? WHERE id = ?", time, recipient.id);
    return;
  }
  if (isHeldUp(round, step, contact)) return;
  const content = contentFor(campaign, step, recipient.variant_id);
  const body = fillTemplateVariables(
    content.body ?? "",
    contactToFill(tx, contact.id),
    senderValues(tx),
  );
  if (!body.trim()) {
    return markUnreachable(round, recipient, step, "Nothing is left to say once it is filled in.");
  }
  assertCanText(tx);
  if (!isWithinStrangerLimit(round, contact, "text")) {
    return markUnreachable(round, recipient, step, ENOUGH_FOR_STRANGERS);
  }
  const by = { kind: "campaign", id: campaign.id, name: campaign.name } as const;
  const about = { table: "campaign_recipients", id: recipient.id };
  const text_id = writeText(actingAs(tx, by), { to, body, contact_id: contact.id, about }, tx.now);
  insert(tx, "campaign_messages", {
    recipient_id: recipient.id,
    campaign_id: campaign.id,
    step_id: step.id,
    channel: "sms",
    text_id,
  });
  tx.run("UPDATE campaign_recipients SET due_at = NULL WHERE id = ?", recipient.id);
  round.texts++;
}
