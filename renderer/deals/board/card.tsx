import { Calendar, GripVertical } from "lucide-react";
import { memo } from "react";
import type { Deal } from "../../../domain/api/deals.ts";
import { isHot } from "../../../domain/deal-figures.ts";
import { shortDate } from "../../records/panels/dates.ts";
import { Avatar } from "../../ui/avatar.tsx";
import { classes } from "../../ui/classes.ts";
import { formatCents } from "../../ui/money.ts";
import { nameInitials } from "../../ui/names.ts";
import { StatusPill } from "../../ui/pill.tsx";

interface DealCardProps {
  deal: Deal;
  /** Whether it is the copy that follows the pointer. */
  floating?: boolean;
  /** Whether the drawer shows this deal. */
  open?: boolean;
}

export const DealCard = memo(function DealCard({ deal, floating, open }: DealCardProps) {
  const { title, contact_name, close_date, value_cents } = deal;
  return (
    <div
      className={classes(
        "group/card relative flex flex-col gap-1.5 rounded-lg border bg-sheet p-3",
        floating ? "border-edge shadow-float" : "hover:border-edge-strong",
        open ? "border-edge-strong" : "border-edge",
      )}
    >
      <GripVertical
        size={13}
        aria-hidden="true"
        className="absolute top-2 right-1.5 text-muted opacity-0 group-hover/card:opacity-100"
      />
      <h3 title={title} className="wrap-anywhere line-clamp-2 pr-3 font-semibold leading-4.5">
        {title}
      </h3>
      {contact_name && (
        <div className="flex items-center gap-2 text-second">
          <Avatar size="sm" initials={nameInitials(contact_name)} seed={contact_name} />
          <span className="truncate">{contact_name}</span>
        </div>
      )}
      <div className="flex flex-wrap items-center gap-x-2 gap-y-1 whitespace-nowrap text-small">
        {isHot(deal) && <StatusPill tone="danger">hot</StatusPill>}
        {close_date && (
          <span className="flex items-center gap-1.5 text-second">
            <Calendar size={12} />
            {shortDate(close_date)}
          </span>
        )}
        <span className="ml-auto font-semibold text-body">
          {value_cents ? formatCents(value_cents) : "—"}
        </span>
      </div>
    </div>
  );
});
