/** The header of a record's page: name, actions and key figures. */
import { Ellipsis } from "lucide-react";
import type { ReactNode } from "react";
import { IconButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { Menu, type MenuItem } from "../../ui/menu.tsx";
import { BackLink } from "./back-link.tsx";

interface RecordHeaderProps {
  back: { to: string; label: string };
  name: string;
  avatar: ReactNode;
  badge?: ReactNode;
  subtitle?: ReactNode;
  tags?: ReactNode;
  actions?: ReactNode;
  menu: readonly MenuItem[];
  figures: ReactNode;
}

/** In a narrow window, the actions have their own row. */
export function RecordHeader(props: RecordHeaderProps) {
  const { back, name, avatar, badge, subtitle, tags, actions, menu, figures } = props;
  return (
    <header className="shrink-0 px-(--content-inset) pt-4">
      <BackLink {...back} here={name} />
      <div className="mt-3.5 flex flex-wrap items-start gap-x-4 gap-y-3">
        {avatar}
        <div className="min-w-0 flex-1">
          <div className="flex flex-wrap items-center gap-x-2.5 gap-y-1">
            <h1 title={name} className="wrap-anywhere line-clamp-2 min-w-0 text-title">
              {name}
            </h1>
            {badge}
          </div>
          {subtitle && <div className="truncate text-second">{subtitle}</div>}
          {tags && <div className="mt-2.5 flex flex-wrap items-center gap-1.5">{tags}</div>}
        </div>
        <div className="flex items-center gap-2 max-md:w-full max-md:[&>button:not(:last-child)]:flex-1">
          {actions}
          <Menu
            trigger={<IconButton icon={Ellipsis} label="More actions" bordered size={34} />}
            items={menu}
            align="end"
          />
        </div>
      </div>
      <dl className="mt-5 grid grid-cols-3 xl:grid-cols-4">{figures}</dl>
    </header>
  );
}

interface FigureTileProps {
  label: string;
  value: string;
  note?: ReactNode;
  tone?: "warning";
}

export const FigureTile = ({ label, value, note, tone }: FigureTileProps) => (
  <div className="min-w-0 border-line pr-4 not-first:border-l not-first:pl-5">
    <dt className="truncate text-second text-small">{label}</dt>
    <dd title={value} className="flex items-baseline gap-2 whitespace-nowrap leading-7">
      <span
        className={classes(
          "font-semibold tracking-[-0.01em]",
          value.length > 16 ? "text-[15px]" : value.length > 11 ? "text-[18px]" : "text-[21px]",
          tone === "warning" && "text-warning",
        )}
      >
        {value}
      </span>
      {note && <span className="truncate text-[12.5px] text-second">{note}</span>}
    </dd>
  </div>
);
