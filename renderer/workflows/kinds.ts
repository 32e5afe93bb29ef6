/** What starts a workflow and what its steps do, with the icon and tile by which people know it. */
import {
  CalendarClock,
  CircleDollarSign,
  CircleUserRound,
  Clock,
  ConciergeBell,
  Handshake,
  Mail,
  Megaphone,
  MessageCircle,
  MousePointerClick,
  PencilLine,
  Split,
  SquareCheckBig,
  SquarePen,
  StickyNote,
  Tag,
  Tags,
  Webhook,
  Workflow,
  Zap,
} from "lucide-react";
import type { ActionType, TriggerType } from "../../domain/api/workflows.ts";
import { type ActionTone, actionOf, actionTypeCatalog } from "../../domain/workflows/actions.ts";
import { triggerTypeCatalog } from "../../domain/workflows/triggers.ts";
import type { IconType, TileColour } from "../ui/icon.tsx";

const TILES: Record<ActionTone | "accent", TileColour> = {
  accent: "brick",
  success: "green",
  green: "green",
  info: "blue",
  blue: "blue",
  purple: "purple",
  warning: "amber",
  red: "brick",
  pink: "brick",
  stone: "grey",
};

const ACTION_ICONS: Record<ActionType, IconType> = {
  apply_tag: Tag,
  remove_tag: Tags,
  send_sms: MessageCircle,
  send_email: Mail,
  create_task: SquareCheckBig,
  create_note: StickyNote,
  update_field: PencilLine,
  set_custom_field: SquarePen,
  fire_webhook: Webhook,
  add_to_campaign: Megaphone,
  move_deal_stage: Workflow,
  create_deal: Handshake,
  set_deal_value: CircleDollarSign,
  set_status: CircleUserRound,
  ilvy_call: ConciergeBell,
  branch: Split,
  delay: Clock,
};

const TRIGGER_ICONS: Record<TriggerType, IconType> = {
  entity_event: Zap,
  scheduled: CalendarClock,
  inbound_webhook: Webhook,
  manual: MousePointerClick,
};

export function actionKind(type: ActionType) {
  const { label, summary, tone } = actionOf(type) ?? (actionTypeCatalog[0] as never);
  return { label, summary, tile: { icon: ACTION_ICONS[type] ?? Tag, colour: TILES[tone] } };
}

export const triggerKinds = triggerTypeCatalog.map(({ type, label, tone }) => ({
  type,
  label,
  tile: { icon: TRIGGER_ICONS[type], colour: TILES[tone] },
}));

export const triggerTile = (type: TriggerType) =>
  triggerKinds.find((kind) => kind.type === type)?.tile ?? { icon: Zap, colour: TILES.accent };
