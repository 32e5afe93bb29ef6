import { ChevronLeft, ChevronRight } from "lucide-react";
import { IconButton, SecondaryButton } from "../ui/button.tsx";
import { SegmentedControl } from "../ui/choice.tsx";
import { CALENDAR_VIEWS, type CalendarView, periodTitle, stepCursor } from "./period.ts";

interface CalendarToolbarProps {
  view: CalendarView;
  onView: (view: CalendarView) => void;
  cursor: Date;
  onCursor: (cursor: Date) => void;
}

const NAMES: Record<CalendarView, string> = { day: "Day", week: "Week", month: "Month" };

export function CalendarToolbar({ view, onView, cursor, onCursor }: CalendarToolbarProps) {
  return (
    <div className="flex min-h-10 shrink-0 flex-wrap items-center border-line border-y px-(--content-inset)">
      <SecondaryButton size="sm" onClick={() => onCursor(new Date())} className="mr-2.5">
        Today
      </SecondaryButton>
      <IconButton
        icon={ChevronLeft}
        label="Previous"
        size={28}
        onClick={() => onCursor(stepCursor(view, cursor, -1))}
      />
      <IconButton
        icon={ChevronRight}
        label="Next"
        size={28}
        onClick={() => onCursor(stepCursor(view, cursor, 1))}
      />
      <h2
        aria-live="polite"
        className="ml-2 min-w-0 flex-1 truncate text-lead max-md:order-first max-md:ml-0 max-md:w-full max-md:flex-none max-md:pt-2"
      >
        {periodTitle(view, cursor)}
      </h2>
      <SegmentedControl
        aria-label="Period"
        value={view}
        onChange={onView}
        options={CALENDAR_VIEWS.map((value) => ({ value, label: NAMES[value] }))}
        small
        className="max-md:my-1.5 max-md:ml-auto"
      />
    </div>
  );
}
