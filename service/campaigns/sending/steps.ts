/** The messages of a campaign in their order; a single send has one. */
import type {
  Campaign,
  CampaignChannel,
  MessageContent,
  SkipRules,
} from "../../../domain/api/campaigns/campaigns.ts";
import { readContent } from "../body.ts";

export interface Step {
  id: string;
  index: number;
  channel: CampaignChannel;
  /** Seconds after the one before it. */
  delay: number;
  content: MessageContent;
  skip: SkipRules;
}

const SINGLE = "message";

type Sent = Pick<Campaign, "send_mode" | "channel" | "content" | "steps" | "ab_test_config">;

export function stepsOf({ send_mode, channel, content, steps }: Sent): Step[] {
  if (send_mode !== "drip") {
    return [{ id: SINGLE, index: 0, channel, delay: 0, content, skip: {} }];
  }
  return steps.map((step, index) => ({
    id: step.id ?? SINGLE,
    index,
    channel: step.channel ?? channel,
    // The first one goes to whoever joins, whatever was stored with it when it stood elsewhere.
    delay: index === 0 ? 0 : step.delay_seconds,
    content: step.content_json,
    skip: index === 0 ? {} : (step.exit_on ?? {}),
  }));
}

/** By which people join, however the later steps go out. */
export const firstChannel = (campaign: Sent): CampaignChannel =>
  stepsOf(campaign)[0]?.channel ?? campaign.channel;

/** By what they have got, not by how many: the order may have changed since. */
export const nextStep = (steps: Step[], done: string[]): Step | undefined =>
  steps.find(({ id }) => !done.includes(id));

export const variantsOf = ({ ab_test_config: test }: Sent) => (test?.enabled ? test.variants : []);

/** What somebody gets: their version of the first message, and the same as everybody from then on. */
export function contentFor(campaign: Sent, step: Step, variantId: string | null): MessageContent {
  const variant = variantsOf(campaign).find(({ id }) => id === variantId);
  if (!variant || step.index > 0) return step.content;
  const own = variant.content_json ? readContent(variant.content_json) : undefined;
  // Its text begins empty on the page, where a letter shows the one that it begins from.
  const content = own ?? (step.channel === "sms" ? {} : step.content);
  return variant.subject?.trim() ? { ...content, subject: variant.subject } : content;
}

interface Message {
  step: Step;
  /** Empty where there is only one. */
  version: string;
  content: MessageContent;
}

/** Everything that somebody may get, for checks before it goes out. */
export function* everyMessage(campaign: Sent): Generator<Message> {
  const variants = variantsOf(campaign);
  for (const step of stepsOf(campaign)) {
    const versions = step.index === 0 && variants.length > 0 ? variants : [{ id: null, name: "" }];
    for (const { id, name } of versions) {
      yield { step, version: name.trim(), content: contentFor(campaign, step, id) };
    }
  }
}
