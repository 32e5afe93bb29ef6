import { Mail, MessageCircle, Workflow } from "lucide-react";
import type {
  Campaign,
  CampaignRow,
  CampaignStatus,
} from "../../domain/api/campaigns/campaigns.ts";
import { classes } from "../ui/classes.ts";
import type { IconType } from "../ui/icon.tsx";
import { StatusPill, type Tone } from "../ui/pill.tsx";

const TONES: Partial<Record<CampaignStatus, Tone | "accent">> = {
  scheduled: "info",
  sending: "accent",
  sent: "success",
  paused: "warning",
  failed: "danger",
};

type Standing = Pick<Campaign, "status" | "enrolment_mode">;

export function CampaignStatusPill({ of: { status, enrolment_mode } }: { of: Standing }) {
  const word = status === "sending" && enrolment_mode === "ongoing" ? "ongoing" : status;
  const isOver = status === "archived";
  return (
    <span className={classes(isOver && "opacity-60")}>
      <StatusPill tone={TONES[status]}>{word.charAt(0).toUpperCase() + word.slice(1)}</StatusPill>
    </span>
  );
}

export const isNewsletter = ({ content }: Pick<CampaignRow, "content">): boolean =>
  content?.kind === "newsletter";

/** A series may use both channels. */
export function channelOf(campaign: Pick<CampaignRow, "channel" | "send_mode" | "steps">) {
  const { channel, send_mode, steps } = campaign;
  if (send_mode !== "drip" || steps.length === 0) return channel;
  const [first, ...others] = new Set(steps.map((step) => step.channel ?? channel));
  return others.length > 0 ? "mixed" : (first ?? channel);
}

export const CHANNELS: Record<ReturnType<typeof channelOf>, { label: string; icon: IconType }> = {
  email: { label: "Email", icon: Mail },
  sms: { label: "SMS", icon: MessageCircle },
  mixed: { label: "Mixed", icon: Workflow },
};
