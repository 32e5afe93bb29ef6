/**
 * Finds parts of a message that look unfinished. They don't prevent sending, because they may be intended. They are
 * listed beside "Send now", and again in the question before the campaign is sent or scheduled.
 */
import type {
  CampaignChannel,
  MessageContent,
} from "../../../../domain/api/campaigns/campaigns.ts";
import {
  leadsToProfile,
  MISSING_ADDRESS,
  SAMPLE,
} from "../../../../domain/email-design/defaults.ts";
import type { StoredBlock } from "../../../../domain/email-design/design.ts";
import { validEntries } from "../../../../domain/email-design/html/markup.ts";
import { safeLink, safePictureUrl } from "../../../../domain/email-design/look.ts";
import { everyBlock } from "../../../../domain/email-design/tree.ts";
import { listNames } from "../../../../domain/list-names.ts";
import { type CampaignDraft, getMessage } from "../draft.ts";
import type { CampaignSender } from "../sender.ts";

/** Returns a sentence for each kind of unfinished parts. */
export function unfinishedParts(
  draft: CampaignDraft,
  channel: CampaignChannel,
  sender: CampaignSender | null,
): string[] {
  const { emails, texts } = messagesOf(draft, channel);
  const leftOut = partsLeftOut(emails);
  const toReplace = partsToReplace([...emails, ...texts]).filter(
    (part) => !leftOut.some((label) => label.startsWith(part)),
  );
  const name = draft.name.trim();
  return [
    toReplace.length > 0 && `Still to be replaced: ${listed(toReplace)}.`,
    leftOut.length > 0 && `Left out of the email: ${listed(leftOut)}.`,
    name !== "" &&
      emails.some(({ subject }) => subject?.trim() === name) &&
      `The subject is still the campaign's name: “${name}”.`,
    sender !== null && unreadAnswers(emails, sender),
  ].filter((line) => line !== false);
}

const MAX_LISTED = 4;

const listed = (parts: string[]): string =>
  parts.length <= MAX_LISTED ? parts.join(", ") : `${listNames(parts, MAX_LISTED - 1)} parts`;

/** Returns what is sent. A campaign that was changed to texts also keeps its email, in case the user changes it back. */
function messagesOf(draft: CampaignDraft, usual: CampaignChannel) {
  const { send_mode, steps, test } = draft;
  const messages = (send_mode === "drip" ? steps : [undefined]).flatMap((step, index) => {
    const channel = step?.channel ?? usual;
    const isTested = index === 0 && test.enabled && test.variants.length > 0;
    return (isTested ? test.variants : [undefined]).map((variant) => {
      const content = getMessage(draft, { step: step?.id, variant: variant?.id }, channel);
      const subject = variant?.subject?.trim() || content.subject;
      return { channel, content: { ...content, subject } };
    });
  });
  const { email = [], sms = [] } = Object.groupBy(messages, ({ channel }) => channel);
  return {
    emails: email.map(({ content }) => content),
    texts: sms.map(({ content: { body } }) => ({ body })),
  };
}

/**
 * Returns a sentence if answers go to an address that Halvery doesn't read. A Reply-To was chosen, so it is right. Each
 * email of a series has its own, so the sentence names those that still need one.
 */
function unreadAnswers(
  emails: MessageContent[],
  { from_email, readAddresses }: CampaignSender,
): string | false {
  const unread = emails.flatMap(({ subject, reply_to, from_email: own }) => {
    const address = reply_to?.trim() ? null : own?.trim() || from_email;
    const isRead = !readAddresses || readAddresses.includes(address?.toLowerCase() ?? "");
    return address && !isRead
      ? [{ subject: `“${subject?.trim() || "(no subject)"}”`, address }]
      : [];
  });
  if (unread.length === 0) return false;
  const subjects = unread.map(({ subject }) => subject);
  const which = unread.length < emails.length ? ` to ${listNames(subjects, MAX_LISTED)}` : "";
  const addresses = [...new Set(unread.map(({ address }) => address))];
  return `Answers${which} go to ${addresses.join(" and ")}, which Halvery doesn't read.`;
}

/** Returns what a template leaves to the user, such as "[Price]", and the program's own sample words. */
function partsToReplace(messages: MessageContent[]): string[] {
  const text = JSON.stringify(messages);
  const inBrackets = text.match(/\[\p{Lu}[^[\]{}"]*\]/gu) ?? [];
  const samples = Object.values(SAMPLE).filter((words) => text.includes(words));
  return [
    // The service replaces this one by the address of the business.
    ...new Set(inBrackets.filter((part) => part !== MISSING_ADDRESS)),
    ...samples.map((words) => `“${words}”`),
  ];
}

/** Returns what the canvas shows, but the sent email leaves out. */
function partsLeftOut(messages: MessageContent[]): string[] {
  const blocks = messages.flatMap((message) => [...everyBlock(message.blocks ?? [])]);
  return [...new Set(blocks.flatMap((block) => missingIn(block) ?? []))];
}

function missingIn({ type, props }: StoredBlock): string | undefined {
  if (type === "button" && !safeLink(props.url))
    return `“${props.text || SAMPLE.button}” (no link)`;
  if (type === "video" && !safeLink(props.url)) return "a video (no address)";
  if (type === "image" && !safePictureUrl(props.src)) return "an image (no picture)";
  if (type === "logo_bar" && validEntries(props.logos).some(({ src }) => !safePictureUrl(src))) {
    return "a logo (no picture)";
  }
  if (type === "social") {
    const unfinished = validEntries(props.links).filter(({ url }) => !leadsToProfile(url));
    const sites = unfinished.map(({ platform }) => platform).join(", ");
    return sites ? `social links (no address for ${sites})` : undefined;
  }
  if (type === "listing_card" && props.buttonText && !safeLink(props.url)) {
    return `“${props.buttonText}” (no link)`;
  }
  return undefined;
}
