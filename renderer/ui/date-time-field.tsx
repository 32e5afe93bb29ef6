/** A field that shows a date (and time) and opens the picker. */
import { Calendar } from "lucide-react";
import { Popover } from "radix-ui";
import { useRef, useState } from "react";
import { classes } from "./classes.ts";
import { DateTimePickerPanel } from "./date-time-picker.tsx";
import { isWholeDay } from "./dates.ts";
import { FIELD_CLASS } from "./input.tsx";
import { FLOAT_CLASS } from "./menu.tsx";

interface DateTimeFieldProps {
  /** An instant as ISO text. */
  value: string | null;
  onChange: (value: string | null) => void;
  disabled?: boolean;
  placeholder?: string;
  dateOnly?: boolean;
  needsTime?: boolean;
  id?: string;
  "aria-label"?: string;
  "aria-describedby"?: string;
  "aria-invalid"?: boolean;
}

export function DateTimeField(props: DateTimeFieldProps) {
  const { value, onChange, dateOnly, needsTime, placeholder = "Pick a date", ...field } = props;
  const [open, setOpen] = useState(false);
  const trigger = useRef<HTMLButtonElement>(null);
  const [side, setSide] = useState<Side>("bottom");
  const date = value ? new Date(value) : null;
  const picked = date && !Number.isNaN(date.getTime()) ? date : null;

  return (
    <Popover.Root
      open={open}
      onOpenChange={(to) => {
        if (to && trigger.current) setSide(freeSideOf(trigger.current));
        setOpen(to);
      }}
    >
      <Popover.Trigger asChild>
        <button
          {...field}
          ref={trigger}
          type="button"
          className={classes(
            FIELD_CLASS,
            "flex h-8.5 items-center justify-between gap-2 text-left data-[state=open]:border-ink! data-[state=open]:shadow-focus max-md:h-11.5",
          )}
        >
          <span className={classes("truncate", !picked && "text-muted")}>
            {picked ? pickedDateLabel(picked) : placeholder}
          </span>
          <Calendar size={14} className="text-muted" />
        </button>
      </Popover.Trigger>
      {side !== "bottom" && (
        <Popover.Anchor
          virtualRef={{
            current: { getBoundingClientRect: () => besideDialog(trigger.current as HTMLElement) },
          }}
        />
      )}
      <Popover.Portal>
        <Popover.Content
          side={side}
          align="start"
          sideOffset={side === "bottom" ? 4 : 8}
          collisionPadding={8}
          aria-label="Pick a date"
          className={classes(
            FLOAT_CLASS,
            "max-h-(--radix-popover-content-available-height) overflow-y-auto",
          )}
        >
          <DateTimePickerPanel
            value={picked}
            dateOnly={dateOnly}
            needsTime={needsTime}
            onCancel={() => setOpen(false)}
            onChange={(next) => {
              onChange(next?.toISOString() ?? null);
              setOpen(false);
            }}
          />
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  );
}

type Side = "left" | "right" | "bottom";

/** The panel's width with its distance from the dialog and from the window's edge. */
const ROOM = 314;

/** Beside its dialog where there is room, so that the rest of the form stays in sight. */
function freeSideOf(field: HTMLElement): Side {
  const dialog = field.closest('[role="dialog"]')?.getBoundingClientRect();
  if (!dialog || dialog.left < ROOM) return "bottom";
  const { left, width } = field.getBoundingClientRect();
  const isRight = left + width / 2 > dialog.left + dialog.width / 2 + 1;
  return isRight ? "right" : "left";
}

/** As wide as the dialog, as high as the field. */
function besideDialog(field: HTMLElement): DOMRect {
  const { top, height } = field.getBoundingClientRect();
  const dialog = field.closest('[role="dialog"]')?.getBoundingClientRect();
  return new DOMRect(dialog?.left, top, dialog?.width, height);
}

/** "May 14, 2026 · 1:30 PM"; at local midnight the day alone. */
export function pickedDateLabel(date: Date): string {
  const day = date.toLocaleDateString(undefined, {
    month: "short",
    day: "numeric",
    year: "numeric",
  });
  if (isWholeDay(date)) return day;
  return `${day} · ${date.toLocaleTimeString(undefined, { hour: "numeric", minute: "2-digit" })}`;
}
