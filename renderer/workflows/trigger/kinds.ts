/** The kinds of triggers, with their icons. */
import { CalendarClock, MousePointerClick, Webhook, Zap } from "lucide-react";
import type { TriggerType } from "../../../domain/api/workflows.ts";
import { triggerTypeCatalog } from "../../../domain/workflows/triggers.ts";
import type { IconType } from "../../ui/icon.tsx";
import { TILES } from "../tiles.ts";

const TRIGGER_ICONS: Record<TriggerType, IconType> = {
  entity_event: Zap,
  scheduled: CalendarClock,
  inbound_webhook: Webhook,
  manual: MousePointerClick,
};

export const triggerKinds = triggerTypeCatalog.map(({ type, label, tone }) => ({
  type,
  label,
  tile: { icon: TRIGGER_ICONS[type], colour: TILES[tone] },
}));

export const triggerTile = (type: TriggerType) =>
  triggerKinds.find((kind) => kind.type === type)?.tile ?? { icon: Zap, colour: TILES.accent };
