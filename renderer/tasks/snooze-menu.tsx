import { AlarmClock } from "lucide-react";
import { Popover } from "radix-ui";
import { useState } from "react";
import { IconButton } from "../ui/button.tsx";
import { countOf } from "../ui/counts.ts";
import { DateTimePickerPanel } from "../ui/date-time-picker.tsx";
import { FLOAT_CLASS, MENU_ROW_CLASS } from "../ui/menu.tsx";

const SNOOZE_PRESETS = [
  { label: "1 hour", minutes: 60, hint: "+1h" },
  { label: "Tomorrow", minutes: 1_440, hint: "+1d" },
  { label: "Next week", minutes: 10_080, hint: "+1w" },
];

interface SnoozeMenuProps {
  onSnooze: (minutes: number) => void;
  onSnoozeUntil: (time: Date) => void;
}

export function SnoozeMenu({ onSnooze, onSnoozeUntil }: SnoozeMenuProps) {
  const [open, setOpen] = useState(false);
  const [picking, setPicking] = useState(false);
  function choose(snooze: () => void) {
    setOpen(false);
    snooze();
  }
  return (
    <Popover.Root
      open={open}
      onOpenChange={(isOpen) => {
        setOpen(isOpen);
        setPicking(false);
      }}
    >
      <Popover.Trigger asChild>
        <IconButton icon={AlarmClock} label="Snooze" size={28} />
      </Popover.Trigger>
      <Popover.Portal>
        <Popover.Content
          align="end"
          sideOffset={4}
          collisionPadding={8}
          aria-label="Snooze"
          className={`${FLOAT_CLASS} min-w-44`}
        >
          {picking ? (
            <DateTimePickerPanel
              value={null}
              action={{ apply: "Snooze until", cancel: "Back" }}
              onCancel={() => setPicking(false)}
              onChange={(time) => time && choose(() => onSnoozeUntil(time))}
            />
          ) : (
            <>
              {SNOOZE_PRESETS.map(({ label, minutes, hint }) => (
                <button
                  key={label}
                  type="button"
                  onClick={() => choose(() => onSnooze(minutes))}
                  className={MENU_ROW_CLASS}
                >
                  <span className="flex-1">{label}</span>
                  <span className="text-muted text-small">{hint}</span>
                </button>
              ))}
              <hr className="my-1 border-line" />
              <button type="button" onClick={() => setPicking(true)} className={MENU_ROW_CLASS}>
                Custom…
              </button>
            </>
          )}
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  );
}

const UNITS = [
  ["week", 10_080],
  ["day", 1_440],
  ["hour", 60],
] as const;

/** "1 hour", "2 days". */
export function snoozeDurationLabel(minutes: number): string {
  const [unit, length] = UNITS.find(([, length]) => minutes >= length) ?? ["minute", 1];
  return countOf(Math.round(minutes / length), unit);
}
