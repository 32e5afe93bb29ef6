/** Queues messages for the next recipients, as many as the campaign's hours and the daily limits allow. */
import type { ContactRecord } from "../../../domain/api/contacts.ts";
import { nextOpenTime } from "../../../domain/due-times.ts";
import { findContact } from "../../contacts/contacts.ts";
import type { Service } from "../../core/service.ts";
import { accountZone } from "../../core/settings/zone.ts";
import type { Account, Tx } from "../../core/store/account.ts";
import { replaceByDuplicate } from "../audience/duplicates.ts";
import type { SentCampaign } from "../campaigns.ts";
import { hasReacted } from "./has-reacted.ts";
import { type Obstacles, recipientsNotHeldUp } from "./held-up.ts";
import { queueEmail, queueText, type SendRound, skipRecipient } from "./queue-message.ts";
import {
  dueRecipients,
  markRecipientCancelled,
  nextTextRecipient,
  type Recipient,
} from "./recipients.ts";
import { nextStep, type Step, stepsOf } from "./steps.ts";
import { storeBatch } from "./stored-batches.ts";

/** Messages in one run of the job. So few that a run takes about a second, and pausing stops most of a campaign. */
const MAX_EMAILS = 20;
const MAX_EMAILS_WITH_PICTURES = 4;
const MAX_TEXTS = 1;

/**
 * Returns the time of the next message if emails have to wait. Refuses if all who are due are held up by an obstacle.
 */
export function queueNextMessages(
  service: Service,
  account: Account,
  campaign: SentCampaign,
  obstacles: Obstacles,
): string | undefined {
  const { waitUntil, heldUpBy } = account.write((tx) => {
    const opensAt = nextOpenTime(campaign.sending_window, Date.parse(tx.now), accountZone(tx));
    const round: SendRound = {
      tx,
      service,
      campaign,
      emails: [],
      texts: 0,
      quotas: new Map(),
      emailsWaitUntil: opensAt > Date.parse(tx.now) ? new Date(opensAt).toISOString() : undefined,
      obstacles,
      templates: new Map(),
    };
    const { emails } = round;
    const steps = stepsOf(campaign);
    const recipients = nextRecipients(round);
    for (const recipient of recipients) {
      const limit = emails.some(({ mail }) => mail.pictures.length > 0)
        ? MAX_EMAILS_WITH_PICTURES
        : MAX_EMAILS;
      if (round.emailsWaitUntil || round.texts >= MAX_TEXTS || emails.length >= limit) break;
      queueNextStep(round, recipient, nextStep(steps, recipient.done));
    }
    // Emails with attached pictures are sent one by one. The others are grouped by domain, because each domain has its
    // own limit.
    const withPictures = emails.filter(({ mail }) => mail.pictures.length > 0);
    const withoutPictures = emails.filter((email) => !withPictures.includes(email));
    for (const email of withPictures) storeBatch(tx, campaign.id, [email]);
    for (const sameDomain of Map.groupBy(withoutPictures, ({ domain }) => domain).values()) {
      storeBatch(tx, campaign.id, sameDomain);
    }
    const hasQueued = emails.length + round.texts > 0;
    if (hasQueued) return {};
    const waitUntil = round.emailsWaitUntil && queueNextText(round, round.emailsWaitUntil);
    if (round.texts > 0) return {};
    // If nobody else is due, the campaign shows why its last texts weren't sent yet.
    return { waitUntil, heldUpBy: recipients.length > 0 ? round.heldUpBy : obstacles.texts };
  });
  if (heldUpBy) throw heldUpBy;
  return waitUntil;
}

/** Returns the due recipients. If many of them are held up, returns the others first. */
function nextRecipients({ tx, campaign, obstacles }: SendRound): Recipient[] {
  const due = dueRecipients(tx, campaign.id, tx.now, MAX_EMAILS);
  if (obstacles.steps.size === 0 || due.length < MAX_EMAILS) return due;
  const free = recipientsNotHeldUp(tx, campaign, obstacles, MAX_EMAILS);
  return free.length > 0 ? free : due;
}

/** Queues a text while emails have to wait, because their limit doesn't apply to texts. */
function queueNextText(round: SendRound, emailsWaitUntil: string): string | undefined {
  const { tx, campaign } = round;
  for (let tried = 0; tried < MAX_EMAILS && round.texts === 0 && !round.heldUpBy; tried++) {
    const recipient = nextTextRecipient(tx, campaign);
    if (!recipient?.due_at || recipient.due_at > emailsWaitUntil) return emailsWaitUntil;
    if (recipient.due_at > tx.now) return recipient.due_at;
    queueNextStep(round, recipient, nextStep(stepsOf(campaign), recipient.done));
  }
  return undefined;
}

/** Returns in how many milliseconds the next text is due, or Infinity if there is none that can be sent now. */
export function timeToNextText(tx: Tx, campaign: SentCampaign, { steps }: Obstacles): number {
  const recipient = nextTextRecipient(tx, campaign);
  const step = recipient && nextStep(stepsOf(campaign), recipient.done);
  if (!recipient?.due_at || !step || steps.has(step.id)) return Infinity;
  return Date.parse(recipient.due_at) - Date.parse(tx.now);
}

function queueNextStep(round: SendRound, recipient: Recipient, step: Step | undefined) {
  const { tx } = round;
  const contact = presentContact(tx, recipient);
  if (!contact) return markRecipientCancelled(tx, recipient, "The contact was deleted.");
  if (!step) return markRecipientCancelled(tx, recipient, "There is nothing more to send.");
  if (hasReacted(tx, recipient, step))
    return skipRecipient(round, recipient, step, "They have answered.");
  const queueMessage = step.channel === "email" ? queueEmail : queueText;
  queueMessage(round, recipient, step, contact);
}

const presentContact = (tx: Tx, recipient: Recipient): ContactRecord | undefined =>
  findContact(tx, recipient.contact_id) ?? findContact(tx, replaceByDuplicate(tx, recipient));
