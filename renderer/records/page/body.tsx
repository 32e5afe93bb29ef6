/** The main part of a record's page: tabs with related records, and the record's details beside them. */
import { type ReactNode, useState } from "react";
import { classes } from "../../ui/classes.ts";
import type { IconType, TileColour } from "../../ui/icon.tsx";
import { chooseByArrows } from "../../ui/radio-keys.ts";

export interface RecordTab {
  id: string;
  label: string;
  icon: IconType;
  tile?: TileColour;
  /** Sorts the page's own tabs together with those that other areas add (`app/record-parts.ts`). */
  order: number;
  /** Hidden if 0. */
  count?: number;
  /** Replaces the third column in a window that is too narrow for it. */
  forSide?: boolean;
  /** Shown at the right of the tabs. */
  action?: ReactNode;
  panel: ReactNode;
}

interface RecordBodyProps {
  tabs: readonly RecordTab[];
  active: string;
  onTab: (id: string) => void;
  /** The record's details. In a narrow window they are the tab "About". */
  rail: ReactNode;
  /** A third column, if the window is wide enough. */
  side?: ReactNode;
}

const ABOUT = "about";
/** Shows only the action's icon, to leave more space for the tabs. */
const ONLY_ICON =
  "@max-[600px]:*:w-7 @max-[600px]:*:gap-0 @max-[600px]:*:p-0 @max-[600px]:*:text-[0px]";

export function RecordBody({ active, onTab, rail, side, ...props }: RecordBodyProps) {
  const [showsRail, setShowsRail] = useState(false);
  const tabs = props.tabs.toSorted((a, b) => a.order - b.order);
  const tab = tabs.find(({ id }) => id === active) ?? tabs[0];
  const choose = (id: string) => {
    setShowsRail(id === ABOUT);
    if (id !== ABOUT) onTab(id);
  };
  return (
    <div className="mt-5 flex flex-1 items-stretch gap-4 px-(--content-inset) pb-6 max-md:flex-col">
      <section className="flex min-w-0 flex-1 flex-col rounded-lg border border-line bg-sheet">
        <div className="@container flex min-h-11 shrink-0 items-center gap-2 border-line border-b px-2 py-1.5">
          <div
            role="tablist"
            aria-label="Related records"
            onKeyDown={chooseByArrows}
            className="hv-more-aside min-w-0 flex-1 items-center [--focus-gap:-2px] [--gap:0.125rem] [scrollbar-width:none]"
          >
            {tabs.map((item) => (
              <TabPill
                key={item.id}
                {...item}
                // With a third column there is no space for icons.
                icon={side ? undefined : item.icon}
                active={!showsRail && item === tab}
                onClick={() => choose(item.id)}
                className={item.forSide && "min-[1400px]:hidden"}
              />
            ))}
            <TabPill
              id={ABOUT}
              label="About"
              active={showsRail}
              onClick={() => choose(ABOUT)}
              className="md:hidden"
            />
          </div>
          {!showsRail && tab?.action && (
            <span className={classes("contents", ONLY_ICON)}>{tab.action}</span>
          )}
        </div>
        <div
          role="tabpanel"
          aria-label={tab?.label}
          className={classes("min-w-0 flex-1 p-4", showsRail && "max-md:hidden")}
        >
          {tab?.panel}
        </div>
      </section>
      {side}
      <div
        className={classes(
          "flex w-75 shrink-0 flex-col gap-4 max-md:w-full max-lg:w-60",
          !showsRail && "max-md:hidden",
        )}
      >
        {rail}
      </div>
    </div>
  );
}

interface TabPillProps {
  id: string;
  label: string;
  icon?: IconType;
  tile?: TileColour;
  count?: number;
  active: boolean;
  onClick: () => void;
  className?: string | false;
}

function TabPill(props: TabPillProps) {
  const { label, icon: Icon, tile = "grey", count = 0, active, onClick, className } = props;
  return (
    <button
      type="button"
      role="tab"
      aria-selected={active}
      tabIndex={active ? 0 : -1}
      onClick={onClick}
      className={classes(
        "flex h-7 shrink-0 items-center gap-1.5 whitespace-nowrap rounded-full px-2 font-medium transition-colors",
        active ? "bg-ink text-sheet" : "text-second hover:bg-fill hover:text-ink",
        className,
      )}
    >
      {Icon && (
        <Icon
          size={14}
          style={active ? undefined : { color: `var(--tile-${tile})` }}
          className="@max-[820px]:hidden"
        />
      )}
      {label}
      {count > 0 && (
        <span className={classes("font-normal text-small", !active && "text-muted")}>
          {count.toLocaleString()}
        </span>
      )}
    </button>
  );
}
