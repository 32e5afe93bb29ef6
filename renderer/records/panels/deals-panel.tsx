/** The deals of a record, open ones first. */
import type { Deal } from "../../../domain/api/deals.ts";
import { formatCents } from "../../ui/money.ts";
import { ColourDot } from "../../ui/pill.tsx";
import { useGrowingList } from "../../ui/use-growing-list.tsx";
import { ListRow, PanelEmpty, SectionLabel } from "../page/panel.tsx";
import { isOpen } from "../pipelines.ts";
import { longDate, shortDate } from "./dates.ts";

export function DealsPanel({ deals }: { deals: readonly Deal[] }) {
  const ended = deals
    .filter((deal) => !isOpen(deal))
    .sort((a, b) => (b.closed_at ?? "").localeCompare(a.closed_at ?? ""));
  const { drawn, end } = useGrowingList([...deals.filter(isOpen), ...ended]);
  if (deals.length === 0) return <PanelEmpty>No deals yet.</PanelEmpty>;
  const open = drawn.filter(isOpen);
  const closed = drawn.slice(open.length);
  return (
    <>
      {open.length > 0 && <SectionLabel>Open</SectionLabel>}
      {open.map((deal) => {
        const closes = deal.close_date ? ` · closes ${shortDate(deal.close_date)}` : "";
        return (
          <DealRow
            key={deal.id}
            deal={deal}
            colour={deal.stage_color ?? "var(--muted)"}
            note={`${deal.stage_name ?? ""}${closes}`}
          />
        );
      })}
      {closed.length > 0 && <SectionLabel>Closed</SectionLabel>}
      {closed.map((deal) => (
        <DealRow
          key={deal.id}
          muted
          deal={deal}
          colour={deal.is_won ? "var(--success)" : "var(--danger)"}
          note={`${deal.is_won ? "Won" : "Lost"} · ${longDate(deal.closed_at)}`}
        />
      ))}
      {end}
    </>
  );
}

interface DealRowProps {
  deal: Deal;
  colour: string;
  note: string;
  muted?: boolean;
}

const DealRow = ({ deal, colour, note, muted }: DealRowProps) => (
  <ListRow to={`/deals/${deal.id}`} muted={muted}>
    <ColourDot color={colour} />
    <span className="min-w-0 flex-1">
      <span className="block truncate font-medium">{deal.title}</span>
      <span className="block truncate text-second text-small">{note}</span>
    </span>
    <span className="shrink-0 font-semibold">{formatCents(deal.value_cents)}</span>
  </ListRow>
);
