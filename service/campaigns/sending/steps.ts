/** Lists the messages of a campaign in their order. A campaign that isn't a series has one. */
import type {
  Campaign,
  CampaignChannel,
  MessageContent,
  SkipRules,
} from "../../../domain/api/campaigns/campaigns.ts";
import { readContent } from "../request-schemas.ts";

export interface Step {
  id: string;
  index: number;
  channel: CampaignChannel;
  /** Seconds after the step before. */
  delay: number;
  content: MessageContent;
  skip: SkipRules;
}

const SINGLE = "message";

type SentFields = Pick<Campaign, "send_mode" | "channel" | "content" | "steps" | "ab_test_config">;

export function stepsOf({ send_mode, channel, content, steps }: SentFields): Step[] {
  if (send_mode !== "drip") {
    return [{ id: SINGLE, index: 0, channel, delay: 0, content, skip: {} }];
  }
  return steps.map((step, index) => ({
    id: step.id ?? SINGLE,
    index,
    channel: step.channel ?? channel,
    // The first step is sent at once, even if it has a delay or conditions from a former position.
    delay: index === 0 ? 0 : step.delay_seconds,
    content: step.content_json,
    skip: index === 0 ? {} : (step.exit_on ?? {}),
  }));
}

/** Returns the channel of the first step, which decides whom the campaign can reach. */
export const firstChannel = (campaign: SentFields): CampaignChannel =>
  stepsOf(campaign)[0]?.channel ?? campaign.channel;

/** Compares the ids of finished steps, not their number, because the order may have changed. */
export const nextStep = (steps: Step[], done: string[]): Step | undefined =>
  steps.find(({ id }) => !done.includes(id));

export const variantsOf = ({ ab_test_config: test }: SentFields) =>
  test?.enabled ? test.variants : [];

/** Returns the content of a step for a recipient. Only the first step has different versions. */
export function contentFor(
  campaign: SentFields,
  step: Step,
  variantId: string | null,
): MessageContent {
  const variant = variantsOf(campaign).find(({ id }) => id === variantId);
  if (!variant || step.index > 0) return step.content;
  const variantContent = variant.content_json ? readContent(variant.content_json) : undefined;
  // In the editor, a new version of a text starts empty, and a new version of an email starts with the original.
  const content = variantContent ?? (step.channel === "sms" ? {} : step.content);
  return variant.subject?.trim() ? { ...content, subject: variant.subject } : content;
}

interface Message {
  step: Step;
  /** The name of the version; empty if there is only one. */
  version: string;
  content: MessageContent;
}

/** Returns all messages that somebody may get. */
export function* everyMessage(campaign: SentFields): Generator<Message> {
  const variants = variantsOf(campaign);
  for (const step of stepsOf(campaign)) {
    const versions = step.index === 0 && variants.length > 0 ? variants : [{ id: null, name: "" }];
    for (const { id, name } of versions) {
      yield { step, version: name.trim(), content: contentFor(campaign, step, id) };
    }
  }
}
