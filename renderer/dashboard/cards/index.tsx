import type { ComponentType } from "react";
import type { WidgetKey } from "../../stores/dashboard-widgets.ts";
import { ActivityCard } from "./activity.tsx";
import { CampaignsCard } from "./campaigns.tsx";
import { ContactsByStatusWidget } from "./contacts-by-status.tsx";
import { ContactsFigure, MessagesFigure, OpenDealsFigure, WonFigure } from "./figures.tsx";
import { GlancePipeline, GlanceToday } from "./glance.tsx";
import type { CardProps } from "./home.ts";
import { GlanceOwed, OwedToYouCard, RecentlyPaidCard } from "./money.tsx";
import { NeedsAttentionCard } from "./needs-attention.tsx";
import { PipelineCard } from "./pipeline.tsx";
import { QuickActionsCard } from "./quick-actions.tsx";
import { GlanceReplies, NeedsReplyCard } from "./replies.tsx";
import { TasksCard, TodayCard } from "./today.tsx";
import { TwilioBalanceWidget } from "./twilio-balance.tsx";

export const CARDS: Record<WidgetKey, ComponentType<CardProps>> = {
  glance_today: GlanceToday,
  glance_replies: GlanceReplies,
  glance_owed: GlanceOwed,
  glance_pipeline: GlancePipeline,
  today: TodayCard,
  needs_reply: NeedsReplyCard,
  stat_contacts: ContactsFigure,
  stat_open_deals: OpenDealsFigure,
  stat_won: WonFigure,
  stat_messages: MessagesFigure,
  tasks: TasksCard,
  pipeline: PipelineCard,
  activity: ActivityCard,
  needs_attention: NeedsAttentionCard,
  quick_actions: QuickActionsCard,
  invoices_outstanding: OwedToYouCard,
  invoices_paid: RecentlyPaidCard,
  campaigns: CampaignsCard,
  twilio_balance: TwilioBalanceWidget,
  contacts_by_status: ContactsByStatusWidget,
};
