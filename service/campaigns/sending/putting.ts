/** Puts down what one recipient gets now, or why they don't. */
import type { ContactRecord } from "../../../domain/api/contacts.ts";
import { isEmailAddress } from "../../../domain/email-text.ts";
import { smsPhoneOf } from "../../../domain/phone.ts";
import { fillTemplateVariables } from "../../../domain/placeholders.ts";
import { openDaytimeFor } from "../../../domain/quiet-hours.ts";
import { privateToken } from "../../ground/guests/private-links.ts";
import type { Refusal } from "../../ground/refusal.ts";
import type { Service } from "../../ground/service.ts";
import { typedPhone } from "../../ground/settings/country.ts";
import { accountZone } from "../../ground/settings/zone.ts";
import { insert, type Tx } from "../../ground/store/account.ts";
import { actingAs } from "../../ground/store/acting.ts";
import { ENOUGH_FOR_STRANGERS, mayWriteToStranger } from "../../sending/gate.ts";
import { isStranger } from "../../sending/strangers.ts";
import { isStopped, isSuppressed, wantsNoTexts } from "../../sending/unwanted.ts";
import { writeText } from "../../texts/composing.ts";
import { hasTwinHadIt } from "../audience/twins.ts";
import type { SentCampaign } from "../campaigns.ts";
import { nextMidnight, roomToday } from "../resend/caps.ts";
import { wayOut } from "../unsubscribing/links.ts";
import type { Departure } from "./batches.ts";
import { assertCanText } from "./ready.ts";
import { cancelled, failed, leaveOut, type Recipient } from "./recipients.ts";
import { contentFor, nextStep, type Step, stepsOf } from "./steps.ts";
import { contactToFill, templateOf, valuesOf, writeMail } from "./writing.ts";

/** What a campaign takes at one time. */
export interface Taking {
  tx: Tx;
  service: Service;
  campaign: SentCampaign;
  departures: Departure[];
  texts: number;
  /** Of today's limits. */
  room: Map<string, number>;
  /** The campaign's hours or the day's limit keep mails back until then. */
  mailsFrom?: string;
  /** Thrown when somebody would get a message although new answers couldn't be fetched. */
  unheard?: Refusal;
  templates: Map<string, ReturnType<typeof templateOf>>;
}

/** Of a series they may still want the rest: who wants no texts may want mails, and the other way round. */
export function skip(taking: Taking, recipient: Recipient, step: Step, why: string) {
  const { tx, campaign } = taking;
  if (recipient.failed_step === step.id) failed(tx, recipient, step.id, why);
  else if (isPartOfMore(taking, recipient, step)) leaveOut(tx, campaign, recipient, step);
  else cancelled(tx, recipient, why);
}

/**
 * Whoever has got nothing by the end of a series was left out of it, and doesn't wait any more. What is tried again in vain
 * has failed again.
 */
function isPartOfMore(
  { campaign }: Taking,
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

/** A series in both ways goes on with the other one. */
function unreachable(taking: Taking, recipient: Recipient, step: Step, why: string) {
  const { tx, campaign } = taking;
  if (isPartOfMore(taking, recipient, step)) leaveOut(tx, campaign, recipient, step);
  else failed(tx, recipient, step.id, why);
}

/** Who was there when the campaign began was chosen by its user. The others let themselves in. */
function isAffordable(
  { tx, campaign }: Taking,
  contact: ContactRecord,
  channel: "text" | "campaign email",
) {
  const { send_started_at: began } = campaign;
  const hasComeSince = began !== null && contact.created_at > began;
  return !hasComeSince || !isStranger(tx, contact.id) || mayWriteToStranger(tx, channel);
}

export function putMail(taking: Taking, recipient: Recipient, step: Step, contact: ContactRecord) {
  const { tx, service, campaign, departures, room, templates } = taking;
  const email = contact.email?.trim() ?? "";
  if (!isEmailAddress(email)) {
    return unreachable(taking, recipient, step, "The contact has no email address any more.");
  }
  if (isSuppressed(tx, email)) return skip(taking, recipient, step, UNWANTED);
  const isTaken = departures.some((one) => one.step === step.id && isTo(one.mail, email));
  if (isTaken || hasTwinHadIt(tx, recipient, step.id, "email", email)) {
    return skip(taking, recipient, step, SAME_PERSON);
  }

  const key = `${step.id} ${step.index === 0 ? recipient.variant_id : ""}`;
  const template =
    templates.get(key) ?? templateOf(service, tx, contentFor(campaign, step, recipient.variant_id));
  templates.set(key, template);
  const way = wayOut(service, tx, tx.userId, { id: recipient.id, address: email });
  if (!way) return unreachable(taking, recipient, step, "There is no way to unsubscribe.");
  const { mail, domain } = writeMail(tx, template, {
    email,
    contact: contactToFill(tx, contact.id),
    wayOut: way,
    reader: privateToken(service, "form", tx.userId, recipient.id),
  });
  const left = room.get(domain) ?? roomToday(tx, new Date(tx.now), domain);
  if (left <= 0) {
    taking.mailsFrom = nextMidnight(tx, new Date(tx.now));
    return;
  }
  if (taking.unheard) throw taking.unheard;
  if (!isAffordable(taking, contact, "campaign email")) {
    return unreachable(taking, recipient, step, ENOUGH_FOR_STRANGERS);
  }
  room.set(domain, left - 1);
  departures.push({ recipient: recipient.id, step: step.id, domain, mail });
}

const isTo = ({ to }: { to: string[] }, email: string) =>
  to.some((one) => one.toLowerCase() === email.toLowerCase());

export function putText(taking: Taking, recipient: Recipient, step: Step, contact: ContactRecord) {
  const { tx, campaign } = taking;
  const to = typedPhone(tx, smsPhoneOf(contact) ?? "");
  if (!to)
    return unreachable(taking, recipient, step, "The contact has no phone number for texts.");
  if (isStopped(tx, to) || wantsNoTexts(tx, contact.id)) {
    return skip(taking, recipient, step, UNWANTED);
  }
  if (hasTwinHadIt(tx, recipient, step.id, "sms", to)) {
    return skip(taking, recipient, step, SAME_PERSON);
  }
  const time = openDaytimeFor(to, tx.now, accountZone(tx), campaign.sending_window);
  if (time !== tx.now) {
    tx.run("UPDATE campaign_recipients SET due_at = ? WHERE id = ?", time, recipient.id);
    return;
  }
  if (taking.unheard) throw taking.unheard;
  const content = contentFor(campaign, step, recipient.variant_id);
  const body = fillTemplateVariables(
    content.body ?? "",
    contactToFill(tx, contact.id),
    valuesOf(tx),
  );
  if (!body.trim()) {
    return unreachable(taking, recipient, step, "Nothing is left to say once it is filled in.");
  }
  assertCanText(tx);
  if (!isAffordable(taking, contact, "text")) {
    return unreachable(taking, recipient, step, ENOUGH_FOR_STRANGERS);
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
  taking.texts++;
}
