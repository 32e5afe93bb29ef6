/** Keeps which step and which variant are open, and so which message is edited. */
import { useState } from "react";
import type { Campaign, CampaignChannel } from "../../../../domain/api/campaigns/campaigns.ts";
import type { CampaignDraft, DraftStep, MessagePath } from "../draft.ts";

export interface OpenMessage {
  path: MessagePath;
  channel: CampaignChannel;
}

export function useOpenMessage(campaign: Campaign, draft: CampaignDraft) {
  /** Undefined means the first step, null means none. */
  const [opened, setOpenStep] = useState<string | null>();
  const [chosen, setVariant] = useState<string | null>(null);
  const isSeries = draft.send_mode === "drip";
  const [first] = draft.steps;
  const openStep = opened === undefined ? (first?.id ?? null) : opened;
  const step = isSeries ? draft.steps.find(({ id }) => id === openStep) : undefined;
  const { enabled, variants } = draft.test;
  // Only the first step of a series has variants.
  const isTested = enabled && step === (isSeries ? first : undefined);
  const variant = isTested ? (variants.find(({ id }) => id === chosen) ?? variants[0]) : undefined;
  const message: OpenMessage | null =
    isSeries && !step
      ? null
      : {
          path: { step: step?.id, variant: variant?.id },
          channel: channelOfStep(step, campaign),
        };
  return { message, openStep, setOpenStep, variant, setVariant };
}

/** The channel of the first message. Contacts need an address for it to join, and test messages use it. */
export const firstChannel = (
  campaign: Campaign,
  { send_mode, steps }: CampaignDraft,
): CampaignChannel => (send_mode === "drip" ? channelOfStep(steps[0], campaign) : campaign.channel);

export const channelOfStep = (
  step: DraftStep | undefined,
  { channel }: Campaign,
): CampaignChannel => step?.channel ?? channel;
