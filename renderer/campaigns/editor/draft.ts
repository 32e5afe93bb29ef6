import type {
  AbTestConfig,
  Campaign,
  CampaignBody,
  CampaignChannel,
  CampaignStep,
  MessageContent,
  Variant,
} from "../../../domain/api/campaigns/campaigns.ts";
import type { Change } from "../../../domain/changes.ts";
import { hasOpenHours } from "../../../domain/due-times.ts";

export interface DraftVariant extends Omit<Variant, "content_json"> {
  /** Without a message, the variant has the one that is tested. */
  message?: MessageContent;
}

export interface DraftStep extends CampaignStep {
  id: string;
}

export interface CampaignDraft
  extends Pick<Campaign, "name" | "content" | "send_mode" | "enrolment_mode" | "sending_window"> {
  steps: DraftStep[];
  /** The variants stay while the test is turned off, until the user leaves the page. */
  test: { enabled: boolean; variants: DraftVariant[] };
}

export function draftOf(campaign: Campaign): CampaignDraft {
  const { name, content, send_mode, enrolment_mode, sending_window, ab_test_config } = campaign;
  return {
    name,
    content: content ?? {},
    send_mode: send_mode === "drip" ? "drip" : "now",
    enrolment_mode: enrolment_mode === "ongoing" ? "ongoing" : "once",
    sending_window: sending_window ?? null,
    steps: (campaign.steps ?? []).map((step) => ({ ...step, id: step.id || newId() })),
    test: {
      enabled: false,
      ...ab_test_config,
      variants: (ab_test_config?.variants ?? []).map(({ content_json, ...variant }) => ({
        ...variant,
        message: readMessage(content_json),
      })),
    },
  };
}

function readMessage(json: string | undefined): MessageContent | undefined {
  try {
    return json ? JSON.parse(json) : undefined;
  } catch {
    return undefined;
  }
}

/** Leaves out hours in which nothing could ever be sent, so the stored hours stay. */
export function bodyOf({ test, sending_window, ...draft }: CampaignDraft): CampaignBody {
  const variants = test.variants.map(({ message, ...variant }) => ({
    ...variant,
    ...(message && { content_json: JSON.stringify(message) }),
  }));
  return {
    ...draft,
    ...((!sending_window || hasOpenHours(sending_window)) && { sending_window }),
    ab_test_config: test.enabled ? ({ ...test, variants } satisfies AbTestConfig) : null,
  };
}

/** The stored campaign and the draft from which the user began. */
export interface Start {
  stored: Campaign;
  draft: CampaignDraft;
}

/** Returns only the user's changes, so that others can change the rest. Returns null if there are none. */
export function changesIn(draft: CampaignDraft, start: Start): Change<CampaignBody> | null {
  const known = new Map(Object.entries(bodyOf(start.draft)));
  const changes = Object.entries(bodyOf(draft)).filter(
    ([name, value]) => JSON.stringify(value) !== JSON.stringify(known.get(name)),
  );
  if (changes.length === 0) return null;
  const body: CampaignBody = Object.fromEntries(changes);
  return { ...body, before: fieldsOf(start.stored, body) };
}

/** Returns those fields of a campaign that `other` has, too. */
export const fieldsOf = (campaign: Campaign, other: CampaignBody): CampaignBody =>
  Object.fromEntries(Object.entries(campaign).filter(([name]) => Object.hasOwn(other, name)));

/** Takes over what somebody else has changed. */
export function withTheirs(
  draft: CampaignDraft,
  stored: Campaign,
  theirs: CampaignBody,
): CampaignDraft {
  const whole = draftOf({ ...stored, ...theirs });
  const parts = Object.entries(whole).filter(([name]) =>
    Object.hasOwn(theirs, name === "test" ? "ab_test_config" : name),
  );
  return { ...draft, ...Object.fromEntries(parts) };
}

/** A step keeps its id for good. Otherwise, people could get a step twice after the steps were reordered. */
const newId = () => crypto.randomUUID();

/** Names a message: that of a step, that of a variant, or otherwise the campaign's own. */
export interface MessagePath {
  step?: string;
  variant?: string;
}

export function getMessage(
  draft: CampaignDraft,
  { step, variant }: MessagePath,
  channel: CampaignChannel,
) {
  const base = step
    ? (draft.steps.find(({ id }) => id === step)?.content_json ?? {})
    : draft.content;
  if (!variant) return base;
  const variantMessage = draft.test.variants.find(({ id }) => id === variant)?.message;
  // A text starts empty, because nobody would notice if two variants were the same.
  return variantMessage ?? (channel === "sms" ? {} : base);
}

export function withMessage(
  draft: CampaignDraft,
  path: MessagePath,
  channel: CampaignChannel,
  edit: (message: MessageContent) => MessageContent,
): CampaignDraft {
  const { step, variant } = path;
  const message = edit(getMessage(draft, path, channel));
  if (variant) return withVariant(draft, variant, { message });
  return step ? withStep(draft, step, { content_json: message }) : { ...draft, content: message };
}

export const withStep = (
  draft: CampaignDraft,
  id: string,
  change: Partial<DraftStep>,
): CampaignDraft => ({
  ...draft,
  steps: draft.steps.map((step) => (step.id === id ? { ...step, ...change } : step)),
});

export const withVariant = (
  draft: CampaignDraft,
  id: string,
  change: Partial<DraftVariant>,
): CampaignDraft =>
  withVariants(
    draft,
    draft.test.variants.map((variant) => (variant.id === id ? { ...variant, ...change } : variant)),
  );

export const withVariants = (draft: CampaignDraft, variants: DraftVariant[]): CampaignDraft => ({
  ...draft,
  test: { ...draft.test, variants },
});

const DAY_SECONDS = 86_400;

export const newStep = (channel: CampaignChannel): DraftStep => ({
  id: newId(),
  delay_seconds: DAY_SECONDS,
  content_json: channel === "email" ? { subject: "", body: "" } : { body: "" },
});

/** A series begins with the present message, but without the blocks of an email. */
export function withMode(
  draft: CampaignDraft,
  send_mode: CampaignDraft["send_mode"],
  channel: CampaignChannel,
): CampaignDraft {
  if (send_mode === "now" || draft.steps.length > 0) return { ...draft, send_mode };
  const { subject = "", body = "" } = draft.content;
  const content_json = channel === "email" ? { subject, body } : { body };
  const steps = [{ ...newStep(channel), delay_seconds: 0, content_json }];
  return { ...draft, send_mode, steps };
}

export function withStepMoved(draft: CampaignDraft, id: string, by: 1 | -1): CampaignDraft {
  const steps = [...draft.steps];
  const from = steps.findIndex((step) => step.id === id);
  const [step] = steps.splice(from, 1);
  if (step) steps.splice(from + by, 0, step);
  return { ...draft, steps };
}

export const VARIANT_LETTERS = ["A", "B", "C", "D"] as const;

export const newVariant = (position: number): DraftVariant => ({
  id: `v_${Math.random().toString(36).slice(2, 8)}`,
  name: `Variant ${VARIANT_LETTERS[position]}`,
});

/** The first variant starts as a copy of the tested message. */
export function withTest(draft: CampaignDraft, enabled: boolean): CampaignDraft {
  const variants = [...draft.test.variants];
  while (enabled && variants.length < 2) variants.push(newVariant(variants.length));
  const [first, ...others] = variants;
  const step = draft.send_mode === "drip" ? draft.steps[0]?.id : undefined;
  const isNew = draft.test.variants.length === 0;
  return {
    ...draft,
    test: {
      ...draft.test,
      enabled,
      variants:
        isNew && first
          ? [{ ...first, message: getMessage(draft, { step }, "email") }, ...others]
          : variants,
    },
  };
}
