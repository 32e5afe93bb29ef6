import type { MeetingType } from "../../../domain/api/calendar.ts";
import { dateKeyInZone } from "../../../domain/zones.ts";
import { apiClient } from "../../api/client.ts";
import { clockTime, localDateKey } from "../../tasks/index.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { DateField } from "../../ui/date-time-field.tsx";
import { dateInWords } from "../../ui/dates.ts";
import { FieldGrid, FormField } from "../../ui/form.tsx";
import { SelectInput } from "../../ui/input.tsx";
import { useLoad } from "../../ui/use-load.ts";
import type { StepProps } from "./dialog.tsx";
import { daysToBook, zoneOf } from "./plan.ts";

export function WhenStep({ plan, set }: StepProps) {
  const { type, day, anyTime } = plan;
  if (!type) return null;
  if (anyTime) {
    return (
      <>
        <FieldGrid>
          <FormField label="Date">
            <DateField
              required
              value={anyTime.date}
              onChange={(date) => set({ anyTime: { ...anyTime, date } })}
            />
          </FormField>
          <FormField label="Time">
            <SelectInput
              value={anyTime.time}
              onChange={({ target }) => set({ anyTime: { ...anyTime, time: target.value } })}
            >
              <option value="">Pick a time</option>
              {QUARTER_HOUR_TIMES.map((time) => (
                <option key={time} value={time}>
                  {clockTime(`2026-01-05T${time}`)}
                </option>
              ))}
            </SelectInput>
          </FormField>
        </FieldGrid>
        <LinkButton onClick={() => set({ anyTime: null, start: null })}>
          Back to my open times
        </LinkButton>
      </>
    );
  }
  return (
    <>
      <DayStrip type={type} day={day} onPick={(next) => set({ day: next, start: null })} />
      <OpenTimes
        key={`${type.id} ${day}`}
        type={type}
        day={day}
        start={plan.start}
        onPick={(start) => set({ start })}
        onDay={(next) => set({ day: next, start: null })}
      />
      <LinkButton onClick={() => set({ anyTime: { date: day, time: "" }, start: null })}>
        Choose any other time (even outside your hours)
      </LinkButton>
    </>
  );
}

const QUARTER_HOUR_TIMES = Array.from({ length: 96 }, (_, quarter) => {
  const parts = [Math.floor(quarter / 4), (quarter % 4) * 15];
  return parts.map((part) => String(part).padStart(2, "0")).join(":");
});

const LinkButton = ({ onClick, children }: { onClick: () => void; children: string }) => (
  <button
    type="button"
    onClick={onClick}
    className="mt-4 rounded-sm font-medium text-second underline underline-offset-4 hover:text-ink"
  >
    {children}
  </button>
);

interface DayStripProps {
  type: MeetingType;
  day: string;
  onPick: (day: string) => void;
}

function DayStrip({ type, day, onPick }: DayStripProps) {
  return (
    <div className="-mx-5 flex gap-2 overflow-x-auto px-5 pb-2">
      {daysToBook(type).map((key, index) => {
        const date = new Date(`${key}T12:00`);
        const isOpen = type.availability.days?.includes(date.getDay()) ?? true;
        const isChosen = key === day;
        return (
          <button
            key={key}
            type="button"
            aria-pressed={isChosen}
            onClick={() => onPick(key)}
            className={classes(
              "flex h-13 w-15 shrink-0 flex-col items-center justify-center rounded-md border text-small",
              isChosen
                ? "border-transparent bg-accent font-semibold text-on-accent"
                : "border-edge hover:border-edge-strong",
              !isOpen && !isChosen && "border-line text-muted",
            )}
          >
            <span>{index === 0 ? "Today" : dateInWords(date, { weekday: "short" })}</span>
            <span className="font-semibold">
              {dateInWords(date, { month: "short", day: "numeric" })}
            </span>
          </button>
        );
      })}
    </div>
  );
}

const LONG_DAY = { weekday: "long", month: "long", day: "numeric" } as const;
const DAY_AND_TIME = { weekday: "short", hour: "numeric", minute: "2-digit" } as const;

interface OpenTimesProps {
  type: MeetingType;
  day: string;
  start: string | null;
  onPick: (start: string) => void;
  onDay: (day: string) => void;
}

async function loadOpenTimes({ id }: MeetingType, from: string, to: string): Promise<string[]> {
  const reply = await apiClient.meetingTypes.slots(id, from, to);
  if (!reply.ok) throw new Error(reply.message || "Could not load the open times.");
  return reply.slots;
}

/** Shows the open times in the time zone of this computer. */
function OpenTimes({ type, day, start, onPick, onDay }: OpenTimesProps) {
  const load = useLoad(async () => {
    const slots = await loadOpenTimes(type, day, day);
    if (slots.length > 0) return { slots };
    const [next] = await loadOpenTimes(type, day, daysToBook(type).at(-1) ?? day);
    return { slots, next: next && dateKeyInZone(Date.parse(next), zoneOf(type)) };
  }, []);
  if (load.state === "loading") {
    return <p className="animate-late py-4 text-muted">Finding your open times…</p>;
  }
  if (load.state === "failed") return <p className="py-4 text-danger">{load.error}</p>;
  const { slots, next } = load.value;
  if (slots.length === 0) {
    return (
      <>
        <p className="pt-4 text-second">
          No open times this day. Pick another day, or choose any time below.
        </p>
        {next && (
          <SecondaryButton size="sm" onClick={() => onDay(next)} className="mt-3">
            Next open day: {dateInWords(`${next}T12:00`, LONG_DAY)}
          </SecondaryButton>
        )}
      </>
    );
  }
  return (
    <div className="mt-2 grid grid-cols-4 gap-2 max-md:grid-cols-3">
      {slots.map((slot) => (
        <button
          key={slot}
          type="button"
          aria-pressed={slot === start}
          onClick={() => onPick(slot)}
          className={classes(
            "h-8 rounded-md border font-medium",
            slot === start
              ? "border-accent bg-accent-soft text-accent-ink"
              : "border-edge hover:border-edge-strong hover:bg-quiet",
          )}
        >
          {/* In another time zone, some times of a day belong to the day before or after it. */}
          {localDateKey(slot) === day ? clockTime(slot) : dateInWords(slot, DAY_AND_TIME)}
        </button>
      ))}
    </div>
  );
}
