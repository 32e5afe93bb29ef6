/** Shows who answers calls now, and lets the user change that for some hours. */

import { Clock, ConciergeBell, Phone } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import type { FrontdeskMode, FrontdeskModeSettings } from "../../domain/api/frontdesk.ts";
import { HOUR_MS } from "../../domain/durations.ts";
import { apiClient } from "../api/client.ts";
import { useChange } from "../records/form/use-change.ts";
import { buttonClass } from "../ui/button.tsx";
import { CardAction } from "../ui/card.tsx";
import { classes } from "../ui/classes.ts";
import { dateInWords } from "../ui/dates.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { FormNotice } from "../ui/form.tsx";
import { HoursEditor, HoursSummary } from "./hours.tsx";

const MODES: Record<FrontdeskMode, [title: string, about: string]> = {
  ilvy: ["Frontdesk answers", "Calls go straight to Frontdesk."],
  ring_then_ilvy: [
    "Rings you first",
    "If you don't pick up within 25 seconds, Frontdesk takes it.",
  ],
  ring_then_voicemail: [
    "Frontdesk is off",
    'Turn on "Frontdesk answers" on a number in Settings → Phone numbers.',
  ],
};

const OVERRIDE_HOURS = 4;
/** Each with the mode to save, the mode that then applies, and the label of the button. */
const OVERRIDES = [
  ["ilvy", "ilvy", "Frontdesk takes everything"],
  ["me", "ring_then_ilvy", "Ring me first"],
] as const;

interface ModeCardProps {
  settings: FrontdeskModeSettings;
  onChanged: (settings: FrontdeskModeSettings) => void;
}

export function ModeCard({ settings, onChanged }: ModeCardProps) {
  const { mode_now: mode, override, ilvy_enabled: isOn, off_because: reason, hours } = settings;
  const [isBusy, setBusy] = useState(false);
  const change = useChange(settings);
  const [isEditing, setEditing] = useState(false);
  const [title, about] = MODES[mode];
  const Icon = mode === "ilvy" ? ConciergeBell : Phone;

  async function choose(next: "ilvy" | "me" | null) {
    const until = new Date(Date.now() + OVERRIDE_HOURS * HOUR_MS).toISOString();
    const done = {
      ilvy: `Frontdesk takes everything for ${OVERRIDE_HOURS}h.`,
      me: `Rings you first for ${OVERRIDE_HOURS}h.`,
      none: "Back to your schedule.",
    }[next ?? "none"];
    setBusy(true);
    try {
      const chosen = { override: next && { mode: next, until } };
      onChanged(await change(chosen, apiClient.frontdeskSettings.update));
      toast.success(done);
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not change that."));
    }
    setBusy(false);
  }

  return (
    <section aria-label="Who answers" className="rounded-lg border border-line bg-sheet p-4">
      <header className="flex items-center gap-3">
        <span
          className={classes(
            "flex size-8 shrink-0 items-center justify-center rounded-md",
            mode === "ilvy" ? "bg-accent text-on-accent" : "bg-fill text-second",
          )}
        >
          <Icon size={16} />
        </span>
        <div>
          <h2 className="font-semibold">{title}</h2>
          <p className="text-second text-small">{reason ?? about}</p>
        </div>
      </header>
      {settings.waiting_because && (
        <div className="mt-3">
          <FormNotice tone="warn">{settings.waiting_because}</FormNotice>
        </div>
      )}
      {override && (
        <p className="mt-2 flex items-center gap-1.5 text-second text-small">
          <Clock size={12} />
          <span className="flex-1">
            Override until {dateInWords(override.until, { hour: "numeric", minute: "2-digit" })}
          </span>
          <CardAction disabled={isBusy} onClick={() => choose(null)}>
            Clear
          </CardAction>
        </p>
      )}
      {isOn && (
        <>
          <h3 className="mt-2 mb-1.5 font-medium text-second text-small">Right now:</h3>
          <div className="flex flex-col gap-1.5 md:max-xl:flex-row md:max-xl:*:flex-1">
            {OVERRIDES.map(([chosen, applied, label]) => {
              const isActive = override !== null && mode === applied;
              return (
                <button
                  key={chosen}
                  type="button"
                  aria-pressed={isActive}
                  disabled={isBusy}
                  onClick={() => choose(chosen)}
                  className={buttonClass(isActive ? "accent" : "default", "sm")}
                >
                  {label} · {OVERRIDE_HOURS}h
                </button>
              );
            })}
          </div>
          <hr className="my-4 border-line border-t" />
          <div className="mb-2 flex items-start gap-2">
            <p className="min-w-0 flex-1 text-second text-small">
              <strong className="font-semibold text-body text-ink">Your hours</strong> — when calls
              ring you first. Outside them, Frontdesk answers.
              {!hours && " None set: Frontdesk answers everything."}
            </p>
            <CardAction aria-expanded={isEditing} onClick={() => setEditing(!isEditing)}>
              {isEditing ? "Done" : hours ? "Edit hours" : "Set hours"}
            </CardAction>
          </div>
          {isEditing ? (
            <HoursEditor settings={settings} onSaved={onChanged} />
          ) : (
            hours && <HoursSummary hours={hours} timezone={settings.timezone} />
          )}
        </>
      )}
    </section>
  );
}
