import type { ComponentProps, ReactNode } from "react";
import { Link } from "react-router";
import { EmptyState } from "../records/page-states.tsx";
import { Card, CardLink } from "../ui/card.tsx";
import { classes } from "../ui/classes.ts";
import type { IconType } from "../ui/icon.tsx";
import { Bone, CardLoading } from "../ui/loading.tsx";

interface WidgetCardProps extends Omit<ComponentProps<typeof Card>, "className"> {
  seeAll?: { to: string; label: string };
  loading?: boolean;
}

export function WidgetCard(props: WidgetCardProps) {
  const { seeAll, loading, note, action, children, ...card } = props;
  return (
    <Card
      {...card}
      className="h-full"
      note={note === undefined ? note : <span className="narrow-cell:hidden">{note}</span>}
      action={
        <span className="flex gap-4 narrow-cell:hidden">
          {action}
          {seeAll && <CardLink to={seeAll.to}>{seeAll.label}</CardLink>}
        </span>
      }
    >
      <div className="hv-more-below flex min-h-0 flex-1 flex-col px-4 pb-2">
        {loading ? (
          <div className="-mx-4 animate-late">
            <CardLoading />
          </div>
        ) : (
          children
        )}
      </div>
    </Card>
  );
}

interface WidgetEmptyProps {
  icon: IconType;
  title: string;
  hint: string;
  /** Replaces the title if loading failed, because the list may not be empty. */
  failure?: string | false;
}

export function WidgetEmpty({ icon, title, hint, failure }: WidgetEmptyProps) {
  return (
    <EmptyState
      variant="plain"
      icon={icon}
      title={failure || title}
      hint={failure ? "See the notice at the top of the page." : hint}
      className="m-auto"
    />
  );
}

export function WidgetMessage({ children }: { children: ReactNode }) {
  return <p className="py-3 text-muted">{children}</p>;
}

interface WidgetRowProps {
  to: string;
  className?: string;
  children: ReactNode;
}

export function WidgetRow({ to, className, children }: WidgetRowProps) {
  return (
    <li className="border-line border-t">
      <Link to={to} className={classes("flex h-10 items-center gap-3 hover:bg-quiet", className)}>
        {children}
      </Link>
    </li>
  );
}

export function FigureLoading() {
  return (
    <span role="status" aria-label="Loading…" className="block animate-late py-1.5">
      <Bone className="h-2 w-24 animate-breathe rounded-sm" />
    </span>
  );
}
