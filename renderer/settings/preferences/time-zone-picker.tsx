import { Check, ChevronDown } from "lucide-react";
import { useState } from "react";
import { classes } from "../../ui/classes.ts";
import { FIELD_CLASS, SearchInput } from "../../ui/input.tsx";
import { MENU_ROW_CLASS, Popover } from "../../ui/menu.tsx";
import { searchFor } from "../../ui/search.ts";
import { SYSTEM_TIME_ZONE } from "./preferences.ts";

const MAX_ROWS = 200;

interface TimeZonePickerProps {
  value: string;
  onChange: (zone: string) => void;
}

export function TimeZonePicker({ value, onChange }: TimeZonePickerProps) {
  const [open, setOpen] = useState(false);
  const zone = value || SYSTEM_TIME_ZONE;
  function choose(chosen: string) {
    onChange(chosen);
    setOpen(false);
  }
  return (
    <Popover
      open={open}
      onOpenChange={setOpen}
      label="Time zone"
      width={320}
      trigger={
        <button
          type="button"
          aria-label={`Time zone: ${zone}`}
          className={classes(
            FIELD_CLASS,
            "flex h-8.5 max-w-90 items-center justify-between gap-2 text-left font-mono max-md:h-11.5",
          )}
        >
          <span className="truncate">{zone}</span>
          <ChevronDown size={14} className="text-muted" />
        </button>
      }
    >
      <ZoneList zone={zone} onChoose={choose} />
    </Popover>
  );
}

function ZoneList({ zone, onChoose }: { zone: string; onChoose: (zone: string) => void }) {
  const [zones] = useState(listTimeZones);
  const [query, setQuery] = useState("");
  const isFound = searchFor(query);
  const matches = zones.filter((name) => isFound([name, name.replaceAll("_", " ")]));
  return (
    <>
      <SearchInput
        autoFocus
        aria-label="Search timezones"
        placeholder="Search timezones…"
        value={query}
        onChange={({ target }) => setQuery(target.value)}
        onKeyDown={(event) => {
          if (event.key !== "Enter") return;
          event.preventDefault();
          if (matches[0]) onChoose(matches[0]);
        }}
        className="mb-1"
      />
      <div className="max-h-70 overflow-y-auto">
        {zone !== SYSTEM_TIME_ZONE && (
          <button
            type="button"
            onClick={() => onChoose(SYSTEM_TIME_ZONE)}
            className={MENU_ROW_CLASS}
          >
            <span className="flex-1">Use system default</span>
            <span className="text-muted text-small">{SYSTEM_TIME_ZONE}</span>
          </button>
        )}
        {matches.slice(0, MAX_ROWS).map((name) => (
          <button
            key={name}
            type="button"
            aria-current={name === zone || undefined}
            onClick={() => onChoose(name)}
            className={MENU_ROW_CLASS}
          >
            <span className="flex-1 truncate">{name}</span>
            {name === zone && <Check size={13} />}
          </button>
        ))}
        {matches.length === 0 && <p className="px-2 py-2 text-muted">No matches.</p>}
        {matches.length > MAX_ROWS && (
          <p className="px-2 py-2 text-muted text-small">
            Showing first {MAX_ROWS} of {matches.length}. Refine your search.
          </p>
        )}
      </div>
    </>
  );
}

const listTimeZones = (): string[] => [...new Set(["UTC", ...Intl.supportedValuesOf("timeZone")])];
