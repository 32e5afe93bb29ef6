/** A tile with one figure. */
import type { ReactNode } from "react";
import { Link } from "react-router";
import { classes } from "../ui/classes.ts";
import { IconTile, type IconType, type TileColour } from "../ui/icon.tsx";

interface StatTileProps {
  icon: IconType;
  tile: TileColour;
  label: ReactNode;
  value: ReactNode;
  sub?: ReactNode;
  /** Makes the whole tile a link. */
  to?: string;
  tone?: "warning";
  /** Shows `sub` in green. */
  isGain?: boolean;
  /** A small chart beside the icon. */
  trend?: ReactNode;
}

const LOOK = "flex h-full min-w-0 flex-col rounded-lg border border-line bg-sheet p-4";

export function StatTile(props: StatTileProps) {
  const { icon, tile, label, value, sub, to, tone, isGain, trend } = props;
  const content = (
    <>
      <span className="flex items-center gap-4 low-cell:hidden">
        <IconTile icon={icon} colour={tile} size={36} />
        {trend && <span className="ml-auto w-24 min-w-0">{trend}</span>}
      </span>
      <span className="mt-auto truncate low-cell:pt-0 pt-6 text-second text-small">{label}</span>
      <span className={classes("truncate text-lead", tone === "warning" && "text-warning")}>
        {value}
      </span>
      {sub && (
        <span
          className={classes(
            "truncate text-[12.5px] leading-4.5",
            isGain ? "text-success" : "text-second",
          )}
        >
          {sub}
        </span>
      )}
    </>
  );
  if (!to) return <div className={LOOK}>{content}</div>;
  return (
    <Link to={to} className={classes(LOOK, "transition-colors hover:border-edge-strong")}>
      {content}
    </Link>
  );
}
