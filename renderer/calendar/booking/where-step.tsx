import type { MeetingLocation } from "../../../domain/api/calendar.ts";
import { MEETING_LOCATIONS } from "../../../domain/meetings.ts";
import { classes } from "../../ui/classes.ts";
import { TextInput } from "../../ui/input.tsx";
import { BusinessAddressOffer } from "./business-address.tsx";
import type { StepProps } from "./dialog.tsx";
import { LOCATION_ICONS } from "./location-icons.ts";

/** The locations for which each booking gets a link of its own. */
const LINK_NOTES: Partial<Record<MeetingLocation, string>> = {
  "google-meet":
    "A Google Meet link is made when you book, through your Google Calendar, and goes in their confirmation.",
  zoom: "A Zoom meeting is made when you book, in your Zoom account (Bookings → Zoom), and its link goes in their confirmation.",
  teams:
    "A Microsoft Teams meeting is made when you book, on your Microsoft calendar (Settings → Calendar), and its link goes in their confirmation.",
};

const KINDS = Object.entries(MEETING_LOCATIONS) as [
  MeetingLocation,
  { label: string; placeholder?: string },
][];

export function WhereStep({ plan, set }: StepProps) {
  const { locationType, location } = plan;
  const { placeholder } = Object.fromEntries(KINDS)[locationType] ?? {};
  const note = LINK_NOTES[locationType];
  return (
    <>
      <div className="grid grid-cols-2 gap-2">
        {KINDS.map(([kind, { label }]) => {
          const Icon = LOCATION_ICONS[kind];
          return (
            <button
              key={kind}
              type="button"
              aria-pressed={kind === locationType}
              onClick={() => set({ locationType: kind })}
              className={classes(
                "flex h-10 items-center gap-2.5 rounded-md border px-3 font-medium",
                kind === locationType
                  ? "border-accent bg-accent-soft text-accent-ink"
                  : "border-edge hover:border-edge-strong hover:bg-quiet",
              )}
            >
              <Icon size={14} />
              {label}
            </button>
          );
        })}
      </div>
      <div className="mt-4">
        {note ? (
          <p className="text-second">{note}</p>
        ) : (
          <TextInput
            aria-label="Details"
            value={location}
            placeholder={placeholder}
            onChange={({ target }) => set({ location: target.value })}
          />
        )}
        {locationType === "in-person" && !location.trim() && (
          <BusinessAddressOffer onUse={(address) => set({ location: address })} />
        )}
      </div>
      <p className="mt-2 text-muted text-small">
        This goes in their confirmation. It changes this booking only, not the meeting type.
      </p>
    </>
  );
}
