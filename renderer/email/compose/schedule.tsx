import { Clock } from "lucide-react";
import { useState } from "react";
import { buttonClass } from "../../ui/button.tsx";
import { DateTimePickerPanel } from "../../ui/date-time-picker.tsx";
import { Popover } from "../../ui/menu.tsx";

interface ScheduleButtonProps {
  /** An ISO time, or null to send the email at once. */
  value: string | null;
  onChange: (time: string | null) => void;
  disabled: boolean;
}

export function ScheduleButton({ value, onChange, disabled }: ScheduleButtonProps) {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <Popover
        open={isOpen}
        onOpenChange={setOpen}
        label="Send at"
        trigger={
          <button
            type="button"
            disabled={disabled}
            title="Send it later instead of now"
            className={buttonClass(value ? "active" : "default")}
          >
            <Clock size={14} className={value ? undefined : "text-second"} />
            {value ? sendingTimeLabel(value) : "Schedule"}
          </button>
        }
      >
        <DateTimePickerPanel
          needsTime
          min={new Date()}
          value={value ? new Date(value) : null}
          onCancel={() => setOpen(false)}
          onChange={(time) => {
            onChange(time?.toISOString() ?? null);
            setOpen(false);
          }}
        />
      </Popover>
      {value && (
        <button
          type="button"
          disabled={disabled}
          title="Send immediately instead"
          onClick={() => onChange(null)}
          className="px-1 font-medium text-second text-small hover:text-ink"
        >
          Send now instead
        </button>
      )}
    </>
  );
}

export const sendingTimeLabel = (time: string): string =>
  new Date(time).toLocaleString(undefined, {
    month: "short",
    day: "numeric",
    hour: "numeric",
    minute: "2-digit",
  });
