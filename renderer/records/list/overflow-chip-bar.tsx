/** A row of chips of which one can be active. Those that don't fit are in the menu "More". */
import { ChevronDown, Plus } from "lucide-react";
import { useCallback, useLayoutEffect, useRef, useState } from "react";
import { Menu } from "../../ui/menu.tsx";
import { ChipRemoveButton, FilterChip } from "../../ui/pill.tsx";

export interface ChipBarValue {
  /** Must be unique. */
  name: string;
  count?: number;
  leadingDot?: string;
  /** Only in the menu. Works with `sortMode` "input-order". */
  dropdownOnly?: boolean;
}

interface OverflowChipBarProps {
  values: readonly ChipBarValue[];
  activeValue: string | null;
  onSelect: (name: string | null) => void;
  maxChips?: number;
  allLabel?: string;
  moreLabel?: string;
  hideAll?: boolean;
  /** "count-desc" puts the highest counts first, and values with a count of 1 into the menu. */
  sortMode?: "count-desc" | "input-order";
}

const GAP = 6;

export function OverflowChipBar(props: OverflowChipBarProps) {
  const { values, activeValue, onSelect, maxChips = 7, sortMode = "count-desc" } = props;
  const { allLabel = "All", moreLabel = "More", hideAll } = props;
  const { chips, inMenu } = splitChips(values, sortMode);
  const { bar, measured, fitting } = useFitting(chips.map(({ name }) => name).join("\n"));
  const shown = chips.slice(0, Math.min(fitting, maxChips));
  const more = [...chips.slice(shown.length), ...inMenu];
  const active = values.find(({ name }) => name === activeValue);
  const pick = (name: string) => onSelect(name === activeValue ? null : name);

  return (
    <div ref={bar} className="relative flex min-w-0 flex-1 items-center gap-1.5 max-md:flex-none">
      <div
        ref={measured}
        aria-hidden="true"
        className="pointer-events-none invisible absolute flex gap-1.5"
      >
        {!hideAll && <FilterChip edged label={allLabel} tabIndex={-1} />}
        <MoreChip label={moreLabel} tabIndex={-1} />
        {chips.map((value) => (
          <ValueChip key={value.name} value={value} tabIndex={-1} />
        ))}
      </div>
      {!hideAll && (
        <FilterChip
          edged
          label={allLabel}
          active={activeValue === null}
          onClick={() => onSelect(null)}
        />
      )}
      {shown.map((value) => (
        <ValueChip
          key={value.name}
          value={value}
          active={value === active}
          onClick={() => pick(value.name)}
        />
      ))}
      {active && !shown.includes(active) && (
        <span className="relative inline-flex shrink-0">
          <ValueChip value={active} active onClick={() => onSelect(null)} className="pr-7" />
          <ChipRemoveButton
            label={`Remove ${active.name}`}
            onClick={() => onSelect(null)}
            className="absolute inset-y-0 right-1.5 my-auto text-on-accent hover:bg-black/20"
          />
        </span>
      )}
      {more.length > 0 && (
        <Menu
          trigger={<MoreChip label={moreLabel} />}
          width={200}
          items={more.map((value) => ({
            label: value.name,
            dot: value.leadingDot,
            note: value.count?.toLocaleString(),
            checked: value === active,
            onClick: () => pick(value.name),
          }))}
        />
      )}
    </div>
  );
}

function splitChips(
  values: readonly ChipBarValue[],
  sortMode: OverflowChipBarProps["sortMode"],
): { chips: ChipBarValue[]; inMenu: ChipBarValue[] } {
  const byCount = sortMode !== "input-order";
  const isListed = ({ count, dropdownOnly }: ChipBarValue) =>
    byCount ? count === 1 : dropdownOnly;
  const chips = values.filter((value) => (byCount ? (value.count ?? 0) > 1 : !value.dropdownOnly));
  return {
    chips: byCount ? chips.sort((a, b) => (b.count ?? 0) - (a.count ?? 0)) : chips,
    inMenu: values.filter(isListed).sort((a, b) => a.name.localeCompare(b.name)),
  };
}

/** Measures how many chips fit into the row. `names` changes with the chips. */
function useFitting(names: string) {
  const bar = useRef<HTMLDivElement>(null);
  const measured = useRef<HTMLDivElement>(null);
  const [fitting, setFitting] = useState(0);

  const fit = useCallback(() => {
    const widths = Array.from(measured.current?.children ?? [], (chip) => chip.clientWidth + 2);
    const fixed = widths.length - (names ? names.split("\n").length : 0);
    const taken = widths.slice(0, fixed).reduce((sum, width) => sum + width + GAP, 0);
    const more = (widths[fixed - 1] ?? 0) + GAP;
    let space = (bar.current?.clientWidth ?? 0) - taken;
    let count = 0;
    for (const width of widths.slice(fixed)) {
      space -= width + GAP;
      const isLast = count === widths.length - fixed - 1;
      if (space + (isLast ? more : 0) < 0) break;
      count++;
    }
    setFitting(count);
  }, [names]);

  useLayoutEffect(() => {
    fit();
    const observer = new ResizeObserver(fit);
    if (bar.current) observer.observe(bar.current);
    return () => observer.disconnect();
  }, [fit]);
  return { bar, measured, fitting };
}

interface ValueChipProps {
  value: ChipBarValue;
  active?: boolean;
  onClick?: () => void;
  tabIndex?: number;
  className?: string;
}

const ValueChip = ({ value, ...chip }: ValueChipProps) => (
  <FilterChip edged label={value.name} count={value.count} dot={value.leadingDot} {...chip} />
);

const MoreChip = ({ label, ...chip }: { label: string; tabIndex?: number }) => (
  <FilterChip
    dashed
    icon={Plus}
    label={
      <span className="inline-flex items-center gap-1">
        {label}
        <ChevronDown size={12} />
      </span>
    }
    {...chip}
  />
);
