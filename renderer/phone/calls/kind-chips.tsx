import { FilterChip } from "../../ui/pill.tsx";
import type { CallKind, Calls } from "./use-calls.ts";

interface KindChipsProps {
  kind: CallKind;
  onKind: (kind: CallKind) => void;
  /** The number of all calls, whichever kind is chosen. */
  all: number | undefined;
  totals: Calls["totals"];
}

export const KindChips = ({ kind, onKind, all, totals }: KindChipsProps) => (
  <>
    {(
      [
        ["all", "All", all],
        ["missed", "Missed", totals?.missed_total],
        ["voicemail", "Voicemail", totals?.voicemail_total],
      ] as const
    ).map(([value, label, count]) => (
      <FilterChip
        key={value}
        label={label}
        count={count}
        active={kind === value}
        onClick={() => onKind(value)}
      />
    ))}
  </>
);
