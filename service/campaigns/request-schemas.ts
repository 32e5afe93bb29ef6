/** Checks what clients send for a campaign. Unknown parts of an email's design are kept as they are. */
import { z } from "zod";
import type { CampaignBody, MessageContent } from "../../domain/api/campaigns/campaigns.ts";
import { BLOCK_TYPES } from "../../domain/email-design/design.ts";
import { idList, name, text } from "../core/http/read.ts";
import { sendWindow } from "../sending/workflow-times.ts";

const MAX_DEPTH = 12;
const MAX_BLOCKS = 1_000;
const TYPES = new Set<unknown>(BLOCK_TYPES.map(({ type }) => type));

/** Goes down level by level. Recursion would end the process if blocks are nested very deeply. */
function faultIn(blocks: unknown): string | undefined {
  let level: unknown[] = [blocks ?? []].flat(1);
  let count = 0;
  for (let depth = 1; level.length > 0; depth++) {
    count += level.length;
    if (depth > MAX_DEPTH) return `has more than ${MAX_DEPTH} blocks within each other`;
    if (count > MAX_BLOCKS) return `has more than ${MAX_BLOCKS.toLocaleString("en")} blocks`;
    const faulty = level.some(
      (block) => !TYPES.has(Object(block).type) || typeof Object(block).props !== "object",
    );
    if (faulty) return "has a block that isn't known";
    level = level.flatMap((block) => Object.values(Object(Object(block).children)).flat(1));
  }
  return undefined;
}

const line = text(1_000).optional();

const content = z
  .looseObject({
    subject: line,
    preheader: line,
    from_name: line,
    from_email: line,
    reply_to: line,
    body: text(1_530).optional(),
    kind: z.literal("newsletter").optional().catch(undefined),
  })
  .superRefine((letter, context) => {
    const fault = faultIn(letter.blocks);
    if (fault) context.addIssue(fault);
  }) as unknown as z.ZodType<MessageContent>;

const channel = z.enum(["email", "sms"], "is neither email nor sms");
const flag = z.boolean().optional();

const step = z.looseObject({
  id: text(100).optional(),
  channel: channel.optional(),
  delay_seconds: z
    .number()
    .int()
    .min(0)
    .max(5 * 366 * 86_400, "is longer than five years"),
  content_json: content,
  exit_on: z
    .looseObject({ open: flag, click: flag, reply: flag, meeting: flag, status: flag })
    .optional(),
});

const variant = z.looseObject({
  id: text(100).min(1, "is missing"),
  name: text(200),
  subject: line,
  content_json: text(1_000_000)
    .refine((json) => readContent(json) !== undefined, "is no message")
    .optional(),
});

export function readContent(json: string): MessageContent | undefined {
  try {
    return content.safeParse(JSON.parse(json)).data;
  } catch {
    return undefined;
  }
}

const audienceRule = z.discriminatedUnion(
  "type",
  [
    z.object({ type: z.literal("all_contacts") }),
    z.object({
      type: z.literal("status"),
      op: z.enum(["is", "is_not"]).optional(),
      value: idList,
    }),
    z.object({
      type: z.literal("tag"),
      op: z.enum(["has", "has_not"]).optional(),
      value: text(200),
    }),
    z.object({ type: z.literal("campaign"), op: z.literal("not_opened"), value: text(100) }),
  ],
  "is a rule that isn't known",
);

const rules = z.array(audienceRule).max(100, "has more than 100 rules").optional();
export const audience = z.object({
  all: rules,
  any: rules,
  include_contacts: z.array(text(100)).max(50_000, "holds more than 50,000 contacts").optional(),
});

export const campaignBody = z
  .object({
    name: name(),
    channel,
    send_mode: z.enum(["now", "drip"]),
    enrolment_mode: z.enum(["once", "ongoing"]),
    content,
    steps: z.array(step).max(50, "has more than 50 steps"),
    ab_test_config: z
      .looseObject({
        enabled: z.boolean(),
        variants: z.array(variant).min(2, "needs two versions").max(4, "has more than four"),
      })
      .nullable(),
    audience_filter: audience.nullable(),
    sending_window: sendWindow.nullable(),
  })
  .partial() satisfies z.ZodType<CampaignBody>;

export const campaignChanges = campaignBody.extend({ before: z.looseObject({}).optional() });
