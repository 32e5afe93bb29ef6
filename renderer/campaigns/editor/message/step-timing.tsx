import { Fragment } from "react";
import type { CampaignChannel, SkipRules } from "../../../../domain/api/campaigns/campaigns.ts";
import { apiClient } from "../../../api/client.ts";
import { Checkbox } from "../../../ui/choice.tsx";
import { TextInput } from "../../../ui/input.tsx";
import { useLoad } from "../../../ui/use-load.ts";
import type { DraftStep } from "../draft.ts";

const MINUTE_SECONDS = 60;
const HOUR_SECONDS = 60 * MINUTE_SECONDS;
const DAY_SECONDS = 24 * HOUR_SECONDS;

export const delayParts = (seconds: number) => ({
  days: Math.floor(seconds / DAY_SECONDS),
  hours: Math.floor((seconds % DAY_SECONDS) / HOUR_SECONDS),
  minutes: Math.floor((seconds % HOUR_SECONDS) / MINUTE_SECONDS),
});

const secondsOf = ({ days, hours, minutes }: ReturnType<typeof delayParts>) =>
  days * DAY_SECONDS + hours * HOUR_SECONDS + minutes * MINUTE_SECONDS;

/** "Waits 1d 2h after step 1". */
export function timingInWords({ delay_seconds }: DraftStep, index: number): string {
  if (index === 0) return "Fires immediately on enrollment";
  const { days, hours, minutes } = delayParts(delay_seconds);
  const parts = [days && `${days}d`, hours && `${hours}h`, minutes && `${minutes}m`];
  const wait = parts.filter(Boolean).join(" ");
  return wait ? `Waits ${wait} after step ${index}` : `Fires immediately after step ${index}`;
}

/** The longest wait that a series allows. */
const MAX_DELAY = { days: 1_800, hours: 23, minutes: 59 };

const RULES: { key: keyof SkipRules; label: string; ofEmail?: boolean }[] = [
  { key: "open", label: "Opened the previous email", ofEmail: true },
  { key: "click", label: "Clicked a link in the previous email", ofEmail: true },
  { key: "reply", label: "Replied" },
  { key: "meeting", label: "Booked a meeting" },
  { key: "status", label: "Their status changed" },
];

interface StepTimingProps {
  step: DraftStep;
  /** The number of the previous step, counted from 1. */
  previousStep: number;
  previousChannel: CampaignChannel;
  editable: boolean;
  onChange: (change: Partial<DraftStep>) => void;
}

export function StepTiming(props: StepTimingProps) {
  const { step, previousStep, previousChannel, editable, onChange } = props;
  const parts = delayParts(step.delay_seconds);
  const rules = step.exit_on ?? {};
  return (
    <div>
      <p className="mb-1 font-medium text-second text-small">Wait before sending</p>
      <div className="flex flex-wrap items-center gap-x-2 gap-y-1 text-second">
        {(["days", "hours", "minutes"] as const).map((unit) => (
          <Fragment key={unit}>
            <TextInput
              aria-label={unit}
              inputMode="numeric"
              value={parts[unit]}
              disabled={!editable}
              onFocus={({ target }) => target.select()}
              onChange={({ target }) => {
                const typed = Number(target.value.replace(/\D/g, ""));
                const delay = { ...parts, [unit]: Math.min(typed, MAX_DELAY[unit]) };
                onChange({ delay_seconds: secondsOf(delay) });
              }}
              className="w-11! text-center"
            />
            <span>{unit}</span>
          </Fragment>
        ))}
        after step {previousStep}
      </div>
      <p className="mt-4 mb-1.5 font-medium text-second text-small">
        Skip this step if the contact already…
      </p>
      <div className="flex flex-col items-start gap-1">
        {RULES.filter(({ ofEmail }) => !ofEmail || previousChannel === "email").map(
          ({ key, label }) => (
            <div key={key} className="flex flex-col">
              <Checkbox
                label={label}
                checked={rules[key] ?? false}
                disabled={!editable}
                onChange={(isOn) => onChange({ exit_on: { ...rules, [key]: isOn } })}
              />
              {key === "reply" && rules.reply && <ReplyDetectionNote />}
            </div>
          ),
        )}
      </div>
    </div>
  );
}

function ReplyDetectionNote() {
  const load = useLoad(() => apiClient.email.accounts(), []);
  if (load.state !== "loaded") return null;
  const isRead = load.value.some(({ has_smtp_password }) => has_smtp_password);
  return isRead ? (
    <p className="my-1 ml-6 max-w-90 text-second text-small">
      Only replies to a mailbox connected to Halvery can be detected. Set this campaign's{" "}
      <b className="font-semibold">Reply-To</b> to that address, or replies will arrive normally but
      this step will not be skipped.
    </p>
  ) : (
    <p className="my-1 ml-6 max-w-90 text-small text-warning">
      <b className="font-semibold">This will not work yet.</b> Halvery detects replies by reading
      your mailbox, and no mailbox is connected — so replies will reach you, but this step will
      still send to people who answered. Connect one under{" "}
      <b className="font-semibold">Settings → Email</b>, then set this campaign's Reply-To to that
      address.
    </p>
  );
}
