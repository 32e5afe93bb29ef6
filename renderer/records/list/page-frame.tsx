/**
 * The layout of a list page:
 *
 *   <ListPage>
 *     <ListPageHeader title="Contacts" count={12} … />
 *     … selection bar or chips, the table …
 *     <ListFooter label="12 contacts" />
 *   </ListPage>
 */
import type { ReactNode } from "react";
import { classes } from "../../ui/classes.ts";
import { SearchInput } from "../../ui/input.tsx";

/** Fills the page, so that only the rows scroll. */
export const ListPage = ({ children }: { children: ReactNode }) => (
  <div data-fills-sheet className="flex h-full min-h-0 flex-col">
    {children}
  </div>
);

interface ListSearchBoxProps {
  value: string;
  onChange: (text: string) => void;
  placeholder: string;
}

interface ListPageHeaderProps {
  title: string;
  count: number | string;
  countLabel?: ReactNode;
  /** New rows are loading while old ones are shown. */
  isRefreshing?: boolean;
  search?: ListSearchBoxProps;
  actions?: ReactNode;
  /** Replaces the actions in a narrow window. */
  phoneActions?: ReactNode;
  chips?: ReactNode;
}

export function ListPageHeader(props: ListPageHeaderProps) {
  const { title, count, countLabel, isRefreshing, search, actions, phoneActions, chips } = props;
  return (
    <header className="flex shrink-0 flex-col gap-3 px-(--content-inset) pt-5 pb-3">
      <div className="flex min-h-8.5 flex-wrap items-center gap-2">
        <h1 className="text-title">{title}</h1>
        <span className="mr-auto whitespace-nowrap pt-1.5 pl-0.5 text-muted">
          {typeof count === "number" ? count.toLocaleString() : count}
          {countLabel}
          <span hidden={!isRefreshing} className="animate-late">
            {count !== "" && " · "}
            loading…
          </span>
        </span>
        <div className="contents md:hidden">{phoneActions}</div>
        {search && <ListSearchBox {...search} />}
        <div
          className={classes(
            "flex items-center gap-2 max-md:flex-wrap",
            phoneActions && "max-md:hidden",
          )}
        >
          {actions}
        </div>
      </div>
      {chips && (
        <div className="flex flex-wrap items-center gap-1.5 max-md:flex-nowrap max-md:overflow-x-auto max-md:[scrollbar-width:none]">
          {chips}
        </div>
      )}
    </header>
  );
}

/** Separates two groups of chips in one line. */
export const ChipDivider = () => <span className="mx-1.5 h-4 border-edge border-l max-lg:hidden" />;

const ListSearchBox = ({ value, onChange, placeholder }: ListSearchBoxProps) => (
  <SearchInput
    data-search-input
    aria-label={placeholder.replace("…", "")}
    value={value}
    placeholder={placeholder}
    onChange={(event) => onChange(event.target.value)}
    className="w-39 min-w-30 max-w-65 shrink grow max-lg:grow-0 max-md:order-last max-md:w-full max-md:max-w-none"
  />
);

interface SelectionBarProps {
  count: number;
  noun: readonly [one: string, many: string];
  onClear: () => void;
  /** True if the bar replaces the filter chips. Otherwise it covers the chips above, so that no row moves. */
  replacesChips: boolean;
  children: ReactNode;
}

/** Replaces the filter chips while rows are selected. */
export function SelectionBar(props: SelectionBarProps) {
  const { count, noun, onClear, replacesChips, children } = props;
  return (
    <section
      aria-label="Selection"
      className={classes("relative shrink-0", !replacesChips && "h-0")}
    >
      <div
        className={classes(
          "flex h-10 items-center gap-5 px-(--content-inset) [background:var(--selected)]",
          !replacesChips && "absolute inset-x-0 bottom-0 z-10",
        )}
      >
        <span role="status" className="shrink-0 font-semibold">
          {count.toLocaleString()}
          <span className="sr-only"> {noun[count === 1 ? 0 : 1]}</span> selected
        </span>
        <button type="button" onClick={onClear} className="underline underline-offset-4">
          Clear
        </button>
        <div className="ml-auto flex min-w-0 items-center gap-1.5 overflow-x-auto py-1 [scrollbar-width:none]">
          {children}
        </div>
      </div>
    </section>
  );
}

export function ListFooter({ label, actions }: { label: ReactNode; actions?: ReactNode }) {
  return (
    <footer className="flex h-9 shrink-0 items-center gap-2 border-line border-t px-(--content-inset) text-second text-small">
      <span className="flex-1">{label}</span>
      {actions}
    </footer>
  );
}
