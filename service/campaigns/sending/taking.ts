/** Who is next: a few recipients at a time, as the campaign's hours and the day's limits allow. */
import type { ContactRecord } from "../../../domain/api/contacts.ts";
import { openTime } from "../../../domain/due-times.ts";
import { findContact } from "../../contacts/contacts.ts";
import type { Refusal } from "../../ground/refusal.ts";
import type { Service } from "../../ground/service.ts";
import { accountZone } from "../../ground/settings/zone.ts";
import type { Account, Tx } from "../../ground/store/account.ts";
import { handToTwin } from "../audience/twins.ts";
import type { SentCampaign } from "../campaigns.ts";
import { storeBatch } from "./batches.ts";
import { putMail, putText, skip, type Taking } from "./putting.ts";
import { cancelled, dueRecipients, nextForText, type Recipient } from "./recipients.ts";
import { hasAnswered } from "./skipping.ts";
import { nextStep, type Step, stepsOf } from "./steps.ts";

/** Of one second, so that a pause leaves most of them where they are. */
const MAILS = 20;
const MAILS_WITH_PICTURES = 4;
const TEXTS = 1;

/** Returns when somebody is next, where the mails are kept back. Throws `unheard` if anybody would get something now. */
export function takeSome(
  service: Service,
  account: Account,
  campaign: SentCampaign,
  unheard?: Refusal,
): string | undefined {
  return account.write((tx) => {
    const opens = openTime(campaign.sending_window, Date.parse(tx.now), accountZone(tx));
    const taking: Taking = {
      tx,
      service,
      campaign,
      departures: [],
      texts: 0,
      room: new Map(),
      mailsFrom: opens > Date.parse(tx.now) ? new Date(opens).toISOString() : undefined,
      unheard,
      templates: new Map(),
    };
    const { departures } = taking;
    const steps = stepsOf(campaign);
    for (const recipient of dueRecipients(tx, campaign.id, tx.now, MAILS)) {
      const most = departures.some(({ mail }) => mail.pictures.length > 0)
        ? MAILS_WITH_PICTURES
        : MAILS;
      if (taking.mailsFrom || taking.texts >= TEXTS || departures.length >= most) break;
      take(taking, recipient, nextStep(steps, recipient.done));
    }
    // What has a picture inside travels alone, and each domain has a limit of its own.
    const alone = departures.filter(({ mail }) => mail.pictures.length > 0);
    const together = departures.filter((one) => !alone.includes(one));
    for (const one of alone) storeBatch(tx, campaign.id, [one]);
    for (const some of Map.groupBy(together, ({ domain }) => domain).values()) {
      storeBatch(tx, campaign.id, some);
    }
    const hasTaken = departures.length + taking.texts > 0;
    return taking.mailsFrom && !hasTaken ? takeText(taking, taking.mailsFrom) : undefined;
  });
}

/** What keeps the mails back doesn't hold for texts. */
function takeText(taking: Taking, mailsFrom: string): string | undefined {
  const { tx, campaign } = taking;
  for (let looked = 0; looked < MAILS && taking.texts === 0; looked++) {
    const text = nextForText(tx, campaign);
    if (!text?.due_at || text.due_at > mailsFrom) return mailsFrom;
    if (text.due_at > tx.now) return text.due_at;
    take(taking, text, nextStep(stepsOf(campaign), text.done));
  }
  return undefined;
}

function take(taking: Taking, recipient: Recipient, step: Step | undefined) {
  const { tx } = taking;
  const contact = presentContact(tx, recipient);
  if (!contact) return cancelled(tx, recipient, "The contact was deleted.");
  if (!step) return cancelled(tx, recipient, "There is nothing more to send.");
  if (hasAnswered(tx, recipient, step)) return skip(taking, recipient, step, "They have answered.");
  const put = step.channel === "email" ? putMail : putText;
  put(taking, recipient, step, contact);
}

const presentContact = (tx: Tx, recipient: Recipient): ContactRecord | undefined =>
  findContact(tx, recipient.contact_id) ?? findContact(tx, handToTwin(tx, recipient));
