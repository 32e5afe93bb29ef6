/** The history of a record, newest first, with a filter by kind. */
import type { CSSProperties } from "react";
import { classes } from "../../ui/classes.ts";
import { shortDay } from "../../ui/dates.ts";
import { IconTile, type TileColour } from "../../ui/icon.tsx";
import { FilterChip } from "../../ui/pill.tsx";
import { useGrowingList } from "../../ui/use-growing-list.tsx";
import { MoreButton } from "../list/more.tsx";
import type { EarlierHistory } from "./history.ts";
import type { TimelineItem, TimelineKind } from "./items.ts";

export type TimelineFilterId = "all" | "calls" | "email" | "sms" | "notes" | "money";

const FILTERS: [id: TimelineFilterId, label: string, kind?: TimelineKind][] = [
  ["all", "Everything"],
  ["calls", "Calls", "call"],
  ["email", "Email", "email"],
  ["sms", "Texts", "sms"],
  ["notes", "Notes", "note"],
  ["money", "Billing", "money"],
];

const KIND_TILES: Record<TimelineKind, TileColour> = {
  call: "green",
  sms: "green",
  email: "green",
  money: "brick",
  note: "grey",
  other: "grey",
};

interface TimelineFilterProps {
  filter: TimelineFilterId;
  onFilter: (filter: TimelineFilterId) => void;
  only?: readonly TimelineFilterId[];
}

export const TimelineFilter = ({ filter, onFilter, only }: TimelineFilterProps) => (
  <div className="flex flex-wrap gap-1.5">
    {FILTERS.filter(([id]) => !only || only.includes(id)).map(([id, label]) => (
      <FilterChip
        key={id}
        edged={id !== filter}
        label={label}
        active={id === filter}
        onClick={() => onFilter(id)}
      />
    ))}
  </div>
);

interface TimelineListProps {
  items: readonly TimelineItem[];
  filter: TimelineFilterId;
  earlier: EarlierHistory | null;
  /** For a narrow column. */
  dense?: boolean;
}

export function TimelineList({ items, filter, dense, ...props }: TimelineListProps) {
  const [, , kind] = FILTERS.find(([id]) => id === filter) ?? [];
  // All notes are loaded.
  const earlier = kind === "note" ? null : props.earlier;
  const since = earlier?.since ?? 0;
  const shown = items.filter((item) => (!kind || item.kind === kind) && item.at >= since);
  const { drawn, end } = useGrowingList(shown);
  if (shown.length === 0 && !earlier) {
    const words = filter === "all" ? "Nothing yet." : "Nothing here yet.";
    return <p className="py-10 text-center text-muted">{words}</p>;
  }
  return (
    <>
      <ol>
        {drawn.map((item) => (
          <Entry key={item.id} item={item} dense={dense} />
        ))}
      </ol>
      {end ||
        (earlier && (
          <p className="py-3 text-center text-muted text-small">
            {shown.length > 0 ? "All" : "Nothing"} since {shortDay(since)}.
            <MoreButton of={earlier} label="Show earlier" />
          </p>
        ))}
    </>
  );
}

function Entry({ item, dense }: { item: TimelineItem; dense?: boolean }) {
  const { icon, tone, lead, title, sub, extra, actions, kind, when } = item;
  const toned: CSSProperties | undefined = tone && { color: `var(--${tone})` };
  return (
    <li
      className={classes(
        "group flex gap-3 border-line border-t first:border-t-0",
        dense ? "py-2.5 text-body" : "py-3 text-[13.5px] first:pt-1",
      )}
    >
      <IconTile icon={icon} colour={KIND_TILES[kind]} size={24} style={toned} />
      <div className="min-w-0 flex-1">
        <div className="whitespace-pre-line leading-5 [overflow-wrap:anywhere]">
          {lead && <span className="font-medium">{lead} </span>}
          <span className={classes(lead && "text-second")}>{title}</span>
          {extra}
        </div>
        {sub && <div className="text-[12.5px] text-second leading-4.5">{sub}</div>}
        <div className="flex min-h-4.5 items-center gap-3 text-muted text-small">
          <span className="flex-1">{when}</span>
          {actions && (
            <span className="flex gap-3 opacity-0 focus-within:opacity-100 group-hover:opacity-100 max-md:opacity-100">
              {actions}
            </span>
          )}
        </div>
      </div>
    </li>
  );
}

interface TimelinePanelProps extends TimelineListProps, TimelineFilterProps {}

/** The history in its own column. */
export const TimelinePanel = ({ items, filter, earlier, onFilter }: TimelinePanelProps) => (
  <section className="flex w-72 shrink-0 flex-col rounded-lg border border-line bg-sheet p-4 max-[1400px]:hidden">
    <h2 className="mb-2.5 font-semibold">Timeline</h2>
    <TimelineFilter filter={filter} onFilter={onFilter} only={["all", "calls", "email", "sms"]} />
    <div className="mt-2">
      <TimelineList items={items} filter={filter} earlier={earlier} dense />
    </div>
  </section>
);
