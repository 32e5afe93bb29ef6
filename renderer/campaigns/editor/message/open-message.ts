/** Which step and which version are open, and so which message is being written. */
import { useState } from "react";
import type { Campaign, CampaignChannel } from "../../../../domain/api/campaigns/campaigns.ts";
import type { Draft, DraftStep, Place } from "../draft.ts";

export interface OpenMessage {
  place: Place;
  channel: CampaignChannel;
}

export function useOpenMessage(campaign: Campaign, draft: Draft) {
  /** The first one until another was chosen, or none. */
  const [opened, setOpenStep] = useState<string | null>();
  const [chosen, setVariant] = useState<string | null>(null);
  const isSeries = draft.send_mode === "drip";
  const [first] = draft.steps;
  const openStep = opened === undefined ? (first?.id ?? null) : opened;
  const step = isSeries ? draft.steps.find(({ id }) => id === openStep) : undefined;
  const { enabled, variants } = draft.test;
  // Only the first step of a series has versions.
  const isTested = enabled && step === (isSeries ? first : undefined);
  const variant = isTested ? (variants.find(({ id }) => id === chosen) ?? variants[0]) : undefined;
  const message: OpenMessage | null =
    isSeries && !step
      ? null
      : {
          place: { step: step?.id, variant: variant?.id },
          channel: channelOfStep(step, campaign),
        };
  return { message, openStep, setOpenStep, variant, setVariant };
}

/** By which people join a campaign, and by which a test of it goes. */
export const firstChannel = (campaign: Campaign, { send_mode, steps }: Draft): CampaignChannel =>
  send_mode === "drip" ? channelOfStep(steps[0], campaign) : campaign.channel;

export const channelOfStep = (
  step: DraftStep | undefined,
  { channel }: Campaign,
): CampaignChannel => step?.channel ?? channel;
