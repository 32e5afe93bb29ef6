/** Turns notifications on and off: all of them on this computer, and each kind for the whole account. */
import { type ReactNode, useState } from "react";
import { apiClient } from "../../api/client.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { Switch } from "../../ui/choice.tsx";
import { SelectInput } from "../../ui/input.tsx";
import { SettingRow, SettingsSection } from "../../ui/page.tsx";
import { createQueue } from "../../ui/queue.ts";
import { useLoad } from "../../ui/use-load.ts";
import { useOptimisticChanges } from "../../ui/use-optimistic-changes.ts";
import type { PreferencesInput } from "./use-preferences.ts";

const KINDS: [id: string, label: string, hint: string][] = [
  ["texts", "Texts", "Someone texts your Halvery number."],
  ["emails", "Emails", "New email arrives in your connected inbox."],
  [
    "calls",
    "Missed calls and voicemails",
    "A call you didn't pick up, and the voicemail if they leave one.",
  ],
  [
    "incoming_calls",
    "Incoming calls",
    "A call is ringing while Halvery isn't the window in front, so you can answer it.",
  ],
  ["bookings", "Bookings", "Someone books, moves or cancels through your booking page."],
  ["reminders", "Tasks and calendar events", "Before a task, event or meeting is due."],
  ["ilvy", "Ilvy's call summaries", "After Ilvy answers a call for you."],
];

const REMINDERS = [
  ["0", "At due time"],
  ["5", "5 minutes before"],
  ["15", "15 minutes before"],
  ["30", "30 minutes before"],
  ["60", "1 hour before"],
];

const THIS_COMPUTER_LABEL = "Notifications on this computer";

export function NotificationKindsSection({ draft, set }: PreferencesInput) {
  const { off, loading, error, setEnabled, retry } = useDisabledKinds();
  const isOn = draft.notifications_enabled !== "0";

  const control = (id: string, label: string): ReactNode => {
    if (!off) return loading && <span className="text-muted">Loading…</span>;
    return (
      <Switch label={label} checked={!off.includes(id)} onChange={(on) => setEnabled(id, on)} />
    );
  };

  return (
    <SettingsSection title="Notifications" note="Which kinds come is synced to your account">
      <SettingRow
        label={THIS_COMPUTER_LABEL}
        hint="Saved with the Save button, like the reminder time."
      >
        <Switch
          label={THIS_COMPUTER_LABEL}
          checked={isOn}
          onChange={(on) => set("notifications_enabled", on ? "1" : "0")}
        />
      </SettingRow>
      {KINDS.map(([id, label, hint]) => (
        <SettingRow key={id} label={label} hint={hint}>
          {control(id, label)}
          {id === "reminders" && (
            <SelectInput
              aria-label="How long before"
              value={draft.notifications_advance_min}
              disabled={!isOn || off?.includes(id)}
              onChange={({ target }) => set("notifications_advance_min", target.value)}
              className="ml-2 w-46!"
            >
              {REMINDERS.map(([minutes, text]) => (
                <option key={minutes} value={minutes}>
                  {text}
                </option>
              ))}
            </SelectInput>
          )}
        </SettingRow>
      ))}
      {error && (
        <div role="alert" className="flex items-center gap-3 py-3 text-danger">
          {error}
          {!off && (
            <SecondaryButton size="sm" onClick={retry}>
              Try again
            </SecondaryButton>
          )}
        </div>
      )}
    </SettingsSection>
  );
}

/** Loads the disabled kinds again before each change, so that the changes of colleagues are kept. */
function useDisabledKinds() {
  const load = useLoad(apiClient.settings.notifyKindsGet, []);
  const { value: off, withChange } = useOptimisticChanges(load);
  const [enqueue] = useState(createQueue);
  const [isUnsaved, setUnsaved] = useState(false);

  async function setEnabled(kind: string, on: boolean) {
    const change = (disabled: string[]) =>
      on ? disabled.filter((other) => other !== kind) : [...new Set([...disabled, kind])];
    const { notifyKindsGet, notifyKindsSet } = apiClient.settings;
    setUnsaved(false);
    try {
      await withChange(change, () =>
        enqueue(async () => notifyKindsSet(change(await notifyKindsGet()))),
      );
    } catch {
      setUnsaved(true);
    }
  }

  return {
    off,
    loading: load.state === "loading",
    error: isUnsaved
      ? "That change wasn't saved. Try again."
      : load.state === "failed" && "Couldn't load which notifications are on.",
    setEnabled,
    retry: load.reload,
  };
}
