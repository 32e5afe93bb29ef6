/** One figure each, with what the week brought and a line over 30 days. */
import { Handshake, Trophy, UsersRound } from "lucide-react";
import type { DaySeries } from "../../../bridge/contract/dashboard.ts";
import { pageExists } from "../../stores/pages.ts";
import { classes } from "../../ui/classes.ts";
import { IconTile, type IconType, type TileColour } from "../../ui/icon.tsx";
import { formatCents } from "../../ui/money.ts";
import { FigureLoading, PageLink } from "../widget-card.tsx";
import { COULD_NOT_LOAD, SEE_NOTICE, weekDeltaText } from "../words.ts";
import type { CardProps } from "./home.ts";
import { Sparkline } from "./sparkline.tsx";

export function ContactsFigure({ home }: CardProps) {
  const series = home.data.summary?.contacts;
  return (
    <StatCard
      icon={UsersRound}
      tile="blue"
      label="Contacts"
      value={home.data.contactCount.toLocaleString()}
      delta={series ? weekDeltaText(series.delta_7d, "new") : "…"}
      up={series && series.delta_7d > 0}
      series={series}
      color="var(--muted)"
      to="/contacts"
      loading={home.loading}
      failed={home.hasFailed("the contact count")}
    />
  );
}

export function OpenDealsFigure({ home }: CardProps) {
  const { openStages, openCents } = home.pipeline;
  const count = openStages.reduce((sum, stage) => sum + stage.count, 0);
  return (
    <StatCard
      icon={Handshake}
      tile="purple"
      label="Open deals"
      value={count.toLocaleString()}
      delta={`${formatCents(openCents)} in pipeline`}
      series={home.data.summary?.open_deals}
      color="var(--accent)"
      to="/deals"
      loading={home.loading}
      failed={home.hasFailed("deals")}
    />
  );
}

export function WonFigure({ home }: CardProps) {
  const { wonCents, wonCount } = home.pipeline;
  const series = home.data.summary?.won_deals;
  return (
    <StatCard
      icon={Trophy}
      tile="green"
      label="Won — all time"
      value={formatCents(wonCents)}
      delta={series ? weekDeltaText(series.delta_7d, "closed") : `${wonCount} closed`}
      up={series && series.delta_7d > 0}
      series={series}
      color="#059669"
      to="/deals"
      loading={home.loading}
      failed={home.hasFailed("deals")}
    />
  );
}

interface StatCardProps {
  icon: IconType;
  tile: TileColour;
  label: string;
  value: string;
  delta: string;
  series?: DaySeries;
  /** There is something to be glad about in `delta`. */
  up?: boolean;
  color: string;
  to: string;
  loading: boolean;
  failed: boolean;
}

function StatCard(props: StatCardProps) {
  const { icon, tile, label, value, delta, up, series, color, to, loading, failed } = props;
  const words = failed ? { value: COULD_NOT_LOAD, delta: SEE_NOTICE } : { value, delta };
  return (
    <PageLink
      to={to}
      className={classes(
        "flex h-full min-w-0 flex-col rounded-lg border border-line bg-sheet p-4 transition-colors",
        pageExists(to) && "hover:border-edge-strong",
      )}
    >
      <span className="flex items-center gap-2">
        <IconTile icon={icon} colour={tile} className="low-cell:hidden" />
        <span className="truncate text-second text-small">{label}</span>
      </span>
      <span className="mt-2.5 truncate text-lead">{loading ? <FigureLoading /> : words.value}</span>
      <span
        className={classes(
          "truncate text-[12.5px] leading-4",
          up && !failed ? "text-success" : "text-second",
        )}
      >
        {loading ? "\u00a0" : words.delta}
      </span>
      <span className="mt-auto low-cell:hidden pt-2">
        <Sparkline series={series?.series_30d} color={color} />
      </span>
    </PageLink>
  );
}
