/** Cards: a thin border on the sheet. Never put one card into another. */
import { ChevronRight } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { Link } from "react-router";
import { classes } from "./classes.ts";
import { IconTile, type IconType, type TileColour } from "./icon.tsx";

interface CardProps {
  title?: ReactNode;
  /** A short muted word after the title: a count, a day. */
  note?: ReactNode;
  icon?: IconType;
  tile?: TileColour;
  /** At the right end of the header. */
  action?: ReactNode;
  className?: string;
  children?: ReactNode;
}

export function Card({ title, note, icon, tile, action, className, children }: CardProps) {
  return (
    <section className={classes("flex flex-col rounded-lg border border-line bg-sheet", className)}>
      {(title || action) && (
        <header className="flex min-h-12 shrink-0 items-center gap-3 px-4 py-2">
          {icon && <IconTile icon={icon} colour={tile} />}
          <h2 className="min-w-0 text-lead wrap-anywhere">{title}</h2>
          {note !== undefined && <span className="shrink-0 text-muted">{note}</span>}
          <span className="ml-auto flex shrink-0 items-center gap-4">{action}</span>
        </header>
      )}
      {children}
    </section>
  );
}

interface SideCardProps {
  title?: ReactNode;
  /** At the right end of the title, mostly a `CardAction`. */
  action?: ReactNode;
  /** The content is rows that bring their own padding. */
  rows?: boolean;
  children?: ReactNode;
}

/** A card in the column beside the content of a page. */
export const SideCard = ({ title, action, rows, children }: SideCardProps) => (
  <section
    className={classes(
      "shrink-0 rounded-lg border border-line bg-sheet px-4",
      rows ? "pb-1" : "pb-4",
      !title && "pt-4",
    )}
  >
    {title && (
      <header className="flex h-10 items-center gap-2">
        <h2 className="min-w-0 flex-1 truncate font-semibold">{title}</h2>
        {action}
      </header>
    )}
    {children}
  </section>
);

interface CardActionProps extends ComponentProps<"button"> {
  icon?: IconType;
}

export function CardAction({ icon: Icon, children, className, ...button }: CardActionProps) {
  return (
    <button
      type="button"
      {...button}
      className={classes(
        "-mr-1.5 flex h-6 shrink-0 items-center gap-1 rounded-sm px-1.5 font-medium text-second text-small hover:bg-fill hover:text-ink disabled:opacity-40",
        className,
      )}
    >
      {Icon && <Icon size={12} />}
      {children}
    </button>
  );
}

/** The quiet link at the right of a card's header: "All invoices ›". */
export function CardLink({ to, children }: { to: string; children: ReactNode }) {
  return (
    <Link
      to={to}
      className="inline-flex items-center gap-0.5 rounded-sm font-medium text-second hover:text-ink"
    >
      {children}
      {/* The negative margin aligns the visible arrow, not its box, with the content below. */}
      <ChevronRight size={12} className="-mr-1" />
    </Link>
  );
}
