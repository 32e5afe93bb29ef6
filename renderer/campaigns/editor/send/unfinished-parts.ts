/**
 * Finds parts of a message that look unfinished. They are listed beside "Send now", but don't prevent sending, because
 * they may be intended.
 */
import type {
  CampaignChannel,
  MessageContent,
} from "../../../../domain/api/campaigns/campaigns.ts";
import { MISSING_ADDRESS } from "../../../../domain/email-design/defaults.ts";
import { safeLink, safePictureUrl } from "../../../../domain/email-design/look.ts";
import { everyBlock } from "../../../../domain/email-design/tree.ts";
import type { CampaignDraft } from "../draft.ts";

function messagesOf(draft: CampaignDraft, usual: CampaignChannel): MessageContent[] {
  const { content, test } = draft;
  const steps =
    draft.send_mode === "drip" ? draft.steps : [{ content_json: content, channel: usual }];
  // A campaign that was changed to texts keeps its email, in case the user changes it back.
  const sent = (message: MessageContent = {}, channel = usual) =>
    channel === "sms" ? { body: message.body } : message;
  return [
    ...steps.map(({ content_json, channel }) => sent(content_json, channel)),
    ...(test.enabled ? test.variants : []).map(({ message }) => sent(message, steps[0]?.channel)),
  ];
}

/** Returns the placeholders that a template leaves to the user, such as "[Price]". */
export function partsToReplace(draft: CampaignDraft, channel: CampaignChannel): string[] {
  const found = JSON.stringify(messagesOf(draft, channel)).match(/\[\p{Lu}[^[\]{}"]*\]/gu) ?? [];
  // The service replaces this one by the address of the business.
  return [...new Set(found)].filter((part) => part !== MISSING_ADDRESS);
}

/** Returns what the canvas shows, but the sent email leaves out. */
export function partsLeftOut(draft: CampaignDraft, channel: CampaignChannel): string[] {
  const blocks = messagesOf(draft, channel).flatMap((message) => [
    ...everyBlock(message.blocks ?? []),
  ]);
  const found = blocks.flatMap(({ type, props }) => {
    if (type === "button" && !safeLink(props.url)) return `“${props.text || "Click me"}” (no link)`;
    return type === "image" && !safePictureUrl(props.src) ? "an image (no picture)" : [];
  });
  return [...new Set(found)];
}
