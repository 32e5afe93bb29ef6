/** What the editor holds of a campaign while it is written, and every change to it. */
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
import { opensAtAll } from "../../../domain/due-times.ts";

export interface DraftVariant extends Omit<Variant, "content_json"> {
  /** Missing: the message that the test is about. */
  message?: MessageContent;
}

export interface DraftStep extends CampaignStep {
  id: string;
}

export interface Draft
  extends Pick<Campaign, "name" | "content" | "send_mode" | "enrolment_mode" | "sending_window"> {
  steps: DraftStep[];
  /** Its versions stay while the test is off, until the page is left. */
  test: { enabled: boolean; variants: DraftVariant[] };
}

export function draftOf(campaign: Campaign): Draft {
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

/** Without hours in which nothing would ever go out: those stored before stay. */
export function bodyOf({ test, sending_window, ...draft }: Draft): CampaignBody {
  const variants = test.variants.map(({ message, ...variant }) => ({
    ...variant,
    ...(message && { content_json: JSON.stringify(message) }),
  }));
  return {
    ...draft,
    ...((!sending_window || opensAtAll(sending_window)) && { sending_window }),
    ab_test_config: test.enabled ? ({ ...test, variants } satisfies AbTestConfig) : null,
  };
}

/** Where the user began: what the service has stored, and how it stood on the page. */
export interface Start {
  stored: Campaign;
  draft: Draft;
}

/** Only what was changed since, so that others may change the rest; null for nothing. */
export function changesIn(draft: Draft, start: Start): Change<CampaignBody> | null {
  const known = new Map(Object.entries(bodyOf(start.draft)));
  const changes = Object.entries(bodyOf(draft)).filter(
    ([name, value]) => JSON.stringify(value) !== JSON.stringify(known.get(name)),
  );
  if (changes.length === 0) return null;
  const body: CampaignBody = Object.fromEntries(changes);
  return { ...body, before: fieldsOf(start.stored, body) };
}

/** Of the campaign, what the other has too. */
export const fieldsOf = (campaign: Campaign, other: CampaignBody): CampaignBody =>
  Object.fromEntries(Object.entries(campaign).filter(([name]) => Object.hasOwn(other, name)));

/** With what somebody else has changed meanwhile. */
export function withTheirs(draft: Draft, stored: Campaign, theirs: CampaignBody): Draft {
  const whole = draftOf({ ...stored, ...theirs });
  const parts = Object.entries(whole).filter(([name]) =>
    Object.hasOwn(theirs, name === "test" ? "ab_test_config" : name),
  );
  return { ...draft, ...Object.fromEntries(parts) };
}

/** Kept for good, so that nobody gets a step twice once the steps have changed places. */
const newId = () => crypto.randomUUID();

/** Which message is meant: the campaign's own unless a step or a version is named. */
export interface Place {
  step?: string;
  variant?: string;
}

export function messageAt(draft: Draft, { step, variant }: Place, channel: CampaignChannel) {
  const base = step
    ? (draft.steps.find(({ id }) => id === step)?.content_json ?? {})
    : draft.content;
  if (!variant) return base;
  const own = draft.test.variants.find(({ id }) => id === variant)?.message;
  // Nobody would notice that a version says the same as the other: its text begins empty.
  return own ?? (channel === "sms" ? {} : base);
}

export function withMessage(
  draft: Draft,
  place: Place,
  channel: CampaignChannel,
  edit: (message: MessageContent) => MessageContent,
): Draft {
  const { step, variant } = place;
  const message = edit(messageAt(draft, place, channel));
  if (variant) return withVariant(draft, variant, { message });
  return step ? withStep(draft, step, { content_json: message }) : { ...draft, content: message };
}

export const withStep = (draft: Draft, id: string, change: Partial<DraftStep>): Draft => ({
  ...draft,
  steps: draft.steps.map((step) => (step.id === id ? { ...step, ...change } : step)),
});

export const withVariant = (draft: Draft, id: string, change: Partial<DraftVariant>): Draft =>
  withVariants(
    draft,
    draft.test.variants.map((variant) => (variant.id === id ? { ...variant, ...change } : variant)),
  );

export const withVariants = (draft: Draft, variants: DraftVariant[]): Draft => ({
  ...draft,
  test: { ...draft.test, variants },
});

const DAY_SECONDS = 86_400;

export const newStep = (channel: CampaignChannel): DraftStep => ({
  id: newId(),
  delay_seconds: DAY_SECONDS,
  content_json: channel === "email" ? { subject: "", body: "" } : { body: "" },
});

/** A series begins with what was written so far, but for the blocks of a letter. */
export function withMode(
  draft: Draft,
  send_mode: Draft["send_mode"],
  channel: CampaignChannel,
): Draft {
  if (send_mode === "now" || draft.steps.length > 0) return { ...draft, send_mode };
  const { subject = "", body = "" } = draft.content;
  const content_json = channel === "email" ? { subject, body } : { body };
  const steps = [{ ...newStep(channel), delay_seconds: 0, content_json }];
  return { ...draft, send_mode, steps };
}

export function withStepMoved(draft: Draft, id: string, by: 1 | -1): Draft {
  const steps = [...draft.steps];
  const from = steps.findIndex((step) => step.id === id);
  const [step] = steps.splice(from, 1);
  if (step) steps.splice(from + by, 0, step);
  return { ...draft, steps };
}

export const LETTERS = ["A", "B", "C", "D"] as const;

export const newVariant = (position: number): DraftVariant => ({
  id: `v_${Math.random().toString(36).slice(2, 8)}`,
  name: `Variant ${LETTERS[position]}`,
});

/** The first version begins as a copy of the message, whose place both take. */
export function withTest(draft: Draft, enabled: boolean): Draft {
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
          ? [{ ...first, message: messageAt(draft, { step }, "email") }, ...others]
          : variants,
    },
  };
}
