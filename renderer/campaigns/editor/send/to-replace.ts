/** What is not yet as it should go out: told beside "Send now", since it may be meant. */
import type { MessageContent } from "../../../../domain/api/campaigns/campaigns.ts";
import { ADDRESS_TO_COME } from "../../../../domain/letter/defaults.ts";
import { safeLink, safePicture } from "../../../../domain/letter/look.ts";
import { everyBlock } from "../../../../domain/letter/tree.ts";
import type { Draft } from "../draft.ts";

function messagesOf({ send_mode, content, steps, test }: Draft): MessageContent[] {
  const base = send_mode === "drip" ? steps.map((step) => step.content_json) : [content];
  const versions = test.enabled ? test.variants.flatMap(({ message }) => message ?? []) : [];
  return [...base, ...versions];
}

/** What templates leave to the user: "[Price]". */
export function partsToReplace(draft: Draft): string[] {
  const found = JSON.stringify(messagesOf(draft)).match(/\[\p{Lu}[^[\]{}"]*\]/gu) ?? [];
  // The address of the business takes its place.
  return [...new Set(found)].filter((part) => part !== ADDRESS_TO_COME);
}

/** What the canvas shows, and the mail doesn't. */
export function partsLeftOut(draft: Draft): string[] {
  const blocks = messagesOf(draft).flatMap((message) => [...everyBlock(message.blocks ?? [])]);
  const found = blocks.flatMap(({ type, props }) => {
    if (type === "button" && !safeLink(props.url)) return `“${props.text}” (no link)`;
    return type === "image" && !safePicture(props.src) ? "an image (no picture)" : [];
  });
  return [...new Set(found)];
}
