/** Checks a campaign before it is sent. Each check throws an error that tells the user how to fix it. */
import type { MessageContent } from "../../../domain/api/campaigns/campaigns.ts";
import { MISSING_ADDRESS } from "../../../domain/email-design/defaults.ts";
import { isBlankDesign } from "../../../domain/email-design/html/email.ts";
import { everyBlock } from "../../../domain/email-design/tree.ts";
import { isEmailAddress } from "../../../domain/email-text.ts";
import { businessOf } from "../../billing/settings.ts";
import { refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import type { Account } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { uneditedPeople } from "../../onboarding/example-people.ts";
import { mainAccount } from "../../phone/connection.ts";
import { NO_NUMBER, senderFor } from "../../phone/numbers.ts";
import { admitBulk } from "../../sending/gate.ts";
import { assertExclusionsExist } from "../audience/names.ts";
import { hasAudience, previewAudience } from "../audience/reach.ts";
import type { SentCampaign } from "../campaigns.ts";
import { connectedResend, currentDomains, domainOf, findDomain } from "../resend/connection.ts";
import { unsubscribeLink } from "../unsubscribing/links.ts";
import { everyMessage, firstChannel, type Step, stepsOf } from "./steps.ts";

const notReady = (message: string) => refuse("CONFLICT", message);

export async function assertReady(
  service: Service,
  account: Account,
  campaign: SentCampaign,
): Promise<void> {
  const { audience_filter, enrolled_at, enrolment_mode } = campaign;
  if (!hasAudience(audience_filter)) throw notReady("Choose who gets this campaign first.");
  assertExclusionsExist(account, audience_filter);
  const enrolsOnlyNow = enrolment_mode === "once" && !enrolled_at;
  if (
    enrolsOnlyNow &&
    (await previewAudience(account, audience_filter, firstChannel(campaign))).count === 0
  ) {
    const hasExamples = uneditedPeople(account).size > 0;
    throw notReady(
      `This audience reaches nobody, so nothing would be sent.${hasExamples ? " Example people get no campaigns." : ""}`,
    );
  }
  assertWritten(campaign);
  const channels = new Set(stepsOf(campaign).map((step) => step.channel));
  for (const channel of channels) {
    account.write((tx) => admitBulk(tx, channel === "sms" ? "text" : "email"));
  }
  if (channels.has("sms")) assertCanText(account);
  if (channels.has("email")) await assertCanEmail(service, account, campaign);
}

function assertWritten(campaign: SentCampaign): void {
  const isSeries = campaign.send_mode === "drip";
  if (isSeries && campaign.steps.length === 0)
    throw notReady("Write the first step of the series first.");
  for (const { step, version, content } of everyMessage(campaign)) {
    const fault = faultIn(step, content);
    const which = version || (isSeries ? `Step ${step.index + 1}` : "This campaign");
    if (fault) throw notReady(`${which} ${fault}`);
  }
}

function faultIn({ channel }: Step, content: MessageContent): string | undefined {
  if (channel === "sms") return content.body?.trim() ? undefined : "has no text yet.";
  if (isBlankDesign(content)) return "is blank. Write its message first.";
  return content.subject?.trim() ? undefined : "has no subject yet.";
}

export function assertCanText(db: Db): void {
  if (!senderFor(db)) throw refuse("NO_PHONE_NUMBER", NO_NUMBER);
  if (!mainAccount(db)) {
    throw refuse(
      "TWILIO_NOT_CONNECTED",
      "Connect your Twilio account in Settings → Phone numbers first.",
    );
  }
}

async function assertCanEmail(
  service: Service,
  account: Account,
  campaign: SentCampaign,
): Promise<void> {
  const connection = connectedResend(account);
  const emails = [...everyMessage(campaign)].filter(({ step }) => step.channel === "email");
  const { domains } = await currentDomains(service, account);
  for (const { content } of emails) {
    const sender = content.from_email?.trim() || connection.from_email;
    // Otherwise Resend would refuse the email of each recipient.
    for (const address of [sender, content.reply_to?.trim()]) {
      if (address && !isEmailAddress(address)) {
        throw notReady(
          `“${address}” is no complete email address. Mend it in the email's settings first.`,
        );
      }
    }
    if (!findDomain(domains, sender)?.verified) {
      throw notReady(
        `${domainOf(sender)} isn't verified at Resend yet, so no mail can come from it.`,
      );
    }
  }
  const isSigned =
    businessOf(account).address || emails.every(({ content }) => hasOwnAddress(content));
  // Reports both at once, so that the user doesn't come back with one and is sent away for the other.
  const missing = [
    !isSigned && NO_ADDRESS,
    !unsubscribeLink(service, account, account.id, { id: account.id }) && NO_UNSUBSCRIBE_LINK,
  ].filter(Boolean);
  if (missing.length > 0) throw notReady(missing.join(" "));
}

const NO_ADDRESS =
  "Mail to many has to say where its sender can be found. Add your address under Settings → Business details first.";
const NO_UNSUBSCRIBE_LINK =
  "People have to be able to unsubscribe. Connect a mailbox under Settings → Email, which takes their mails.";

/** Returns whether each footer of the email has its own address. */
function hasOwnAddress(letter: MessageContent): boolean {
  const footers = [...everyBlock(letter.blocks ?? [])].filter(({ type }) => type === "footer");
  return (
    footers.length > 0 &&
    footers.every(({ props }) => {
      const { businessAddress = "" } = props as { businessAddress?: string };
      return businessAddress.trim() !== "" && businessAddress !== MISSING_ADDRESS;
    })
  );
}
