/** What is not yet as it should go out: told beside "Send now", since it may be meant. */
import type {
  CampaignChannel,
  MessageContent,
} from "../../../../domain/api/campaigns/campaigns.ts";
import { ADDRESS_TO_COME } from "../../../../domain/letter/defaults.ts";
import { safeLink, safePicture } from "../../../../domain/letter/look.ts";
import { everyBlock } from "../../../../domain/letter/tree.ts";
import type { Draft } from "../draft.ts";

function messagesOf(draft: Draft, usual: CampaignChannel): MessageContent[] {
  const { content, test } = draft;
  const steps =
    draft.send_mode === "drip" ? draft.steps : [{ content_json: content, channel: usual }];
  // A text that was a letter before keeps it, in case it becomes one again.
  const sent = (message: MessageContent = {}, channel = usual) =>
    channel === "sms" ? { body: message.body } : message;
  return [
    ...steps.map(({ content_json, channel }) => sent(content_json, channel)),
    ...(test.enabled ? test.variants : []).map(({ message }) => sent(message, steps[0]?.channel)),
  ];
}

/** What templates leave to the user: "[Price]". */
export function partsToReplace(draft: Draft, channel: CampaignChannel): string[] {
  const found = JSON.stringify(messagesOf(draft, channel)).match(/\[\p{Lu}[^[\]{}"]*\]/gu) ?? [];
  // The address of the business takes its place.
  return [...new Set(found)].filter((part) => part !== ADDRESS_TO_COME);
}

/** What the canvas shows, and the mail doesn't. */
export function partsLeftOut(draft: Draft, channel: CampaignChannel): string[] {
  const blocks = messagesOf(draft, channel).flatMap((message) => [
    ...everyBlock(message.blocks ?? []),
  ]);
  const found = blocks.flatMap(({ type, props }) => {
    if (type === "button" && !safeLink(props.url)) return `“${props.text || "Click me"}” (no link)`;
    return type === "image" && !safePicture(props.src) ? "an image (no picture)" : [];
  });
  return [...new Set(found)];
}
