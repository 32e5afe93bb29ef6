import { Handshake, MessageCircle, Trophy, UsersRound } from "lucide-react";
import type { ComponentProps } from "react";
import type { DaySeries } from "../../../domain/api/dashboard.ts";
import { formatCents } from "../../ui/money.ts";
import { type DashboardPart, openCents } from "../data.ts";
import { COULD_NOT_LOAD, SEE_NOTICE, weekDeltaText } from "../words.ts";
import type { CardProps } from "./home.ts";
import { Sparkline } from "./sparkline.tsx";
import { Tile } from "./tile.tsx";

export function ContactsFigure({ home }: CardProps) {
  const { contact_count, summary } = home.data.figures;
  return (
    <Figure
      home={home}
      part="the contact count"
      icon={UsersRound}
      tile="blue"
      label="Contacts"
      value={contact_count.toLocaleString()}
      sub={weekDeltaText(summary.contacts.delta_7d, "new")}
      isGain={summary.contacts.delta_7d > 0}
      series={summary.contacts}
      color="var(--muted)"
      to="/contacts"
    />
  );
}

export function OpenDealsFigure({ home }: CardProps) {
  const { open_stages, summary } = home.data.figures;
  const count = open_stages.reduce((sum, stage) => sum + stage.count, 0);
  return (
    <Figure
      home={home}
      part="deals"
      icon={Handshake}
      tile="purple"
      label="Open deals"
      value={count.toLocaleString()}
      sub={`${formatCents(openCents(open_stages))} in pipeline`}
      series={summary.open_deals}
      color="var(--accent)"
      to="/deals"
    />
  );
}

export function WonFigure({ home }: CardProps) {
  const { won_cents, summary } = home.data.figures;
  return (
    <Figure
      home={home}
      part="deals"
      icon={Trophy}
      tile="green"
      label="Won — all time"
      value={formatCents(won_cents)}
      sub={weekDeltaText(summary.won_deals.delta_7d, "closed")}
      isGain={summary.won_deals.delta_7d > 0}
      series={summary.won_deals}
      color="#059669"
      to="/deals"
    />
  );
}

export function MessagesFigure({ home }: CardProps) {
  const { unread_texts, summary } = home.data.figures;
  return (
    <Figure
      home={home}
      part="texts"
      icon={MessageCircle}
      tile="green"
      label="Unread SMS"
      value={unread_texts.toLocaleString()}
      sub={weekDeltaText(summary.messages.delta_7d, "sent")}
      isGain={summary.messages.delta_7d > 0}
      series={summary.messages}
      color="var(--muted)"
      to="/sms"
    />
  );
}

interface FigureProps extends ComponentProps<typeof Tile> {
  /** If this part fails to load, the tile shows the failure instead of a figure. */
  part: DashboardPart;
  series: DaySeries;
  color: string;
}

function Figure({ part, series, color, ...tile }: FigureProps) {
  const failure = { value: COULD_NOT_LOAD, sub: SEE_NOTICE, isGain: false };
  return (
    <Tile
      {...tile}
      {...(tile.home.hasFailed(part) && failure)}
      trend={<Sparkline series={series.series_30d} color={color} />}
    />
  );
}
