import { type ReactNode, useState } from "react";
import { countryChoices } from "../../../domain/countries.ts";
import { Switch } from "../../ui/choice.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { SelectInput, TextInput } from "../../ui/input.tsx";
import { PageHeader, SettingRow, SettingsSection } from "../../ui/page.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { SaveBar } from "../save-bar.tsx";
import { AnalyticsOptInToggle } from "./analytics-opt-in.tsx";
import { CallHandlingSection, type UnsavedNumber } from "./call-handling.tsx";
import { ExampleDataCard } from "./example-data.tsx";
import { NotificationKindsSection } from "./notification-kinds.tsx";
import {
  type Preferences,
  readPreferences,
  SYSTEM_TIME_ZONE,
  WORK_ROLE_OPTIONS,
} from "./preferences.ts";
import { TimeZonePicker } from "./time-zone-picker.tsx";
import { type PreferencesInput, usePreferences } from "./use-preferences.ts";

const COUNTRIES = countryChoices();

const SCREENS = Object.entries({
  dashboard: "Dashboard",
  contacts: "Contacts",
  tasks: "Calendar",
  last: "Last open screen",
});

export function PreferencesSettings() {
  const load = useLoad(readPreferences, []);
  return (
    <>
      <PageHeader title="General" sub="Your profile and workspace defaults." />
      <ExampleDataCard />
      {load.state === "loading" && <p className="mt-6 text-muted">Loading…</p>}
      {load.state === "failed" && (
        <FailureLine onRetry={load.reload} className="mt-6 text-danger">
          {load.error}
        </FailureLine>
      )}
      {load.state === "loaded" && <PreferencesForm initial={load.value} />}
    </>
  );
}

function PreferencesForm({ initial }: { initial: Preferences }) {
  const { isChanged, saving, save, discard, ...form } = usePreferences(initial);
  /** The typed number for forwarded calls, which also has its own "Save" button. */
  const [unsavedNumber, setUnsavedNumber] = useState<UnsavedNumber | null>(null);
  return (
    <form
      noValidate
      onSubmit={async (event) => {
        event.preventDefault();
        if (saving || (unsavedNumber && !(await unsavedNumber.save()))) return;
        if (isChanged) await save();
      }}
    >
      <SettingsSection className="mt-4!">
        <Profile {...form} />
        <ThisComputer {...form} />
      </SettingsSection>
      <NotificationKindsSection {...form} />
      <CallHandlingSection onUnsaved={setUnsavedNumber} />
      <SaveBar
        isChanged={isChanged || unsavedNumber !== null}
        saving={saving}
        onDiscard={() => {
          unsavedNumber?.discard();
          discard();
        }}
      />
    </form>
  );
}

function Profile(form: PreferencesInput) {
  return (
    <>
      <TextRow {...form} field="first_name" label="First name" placeholder="Sam" maxLength={50}>
        Used in the dashboard greeting.
      </TextRow>
      <TextRow
        {...form}
        field="last_name"
        label="Last name"
        placeholder="Northfield"
        maxLength={50}
      />
      <TextRow {...form} field="display_name" label="Display name" placeholder="Your name">
        Shown in the sidebar footer. Defaults to your full name.
      </TextRow>
      <SelectRow {...form} field="role" label="Role" options={[...WORK_ROLE_OPTIONS]}>
        Used to suggest starter templates. Change anytime.
      </SelectRow>
    </>
  );
}

function ThisComputer(form: PreferencesInput) {
  const { draft, set } = form;
  return (
    <>
      <TextRow {...form} field="email" label="Email" type="email" placeholder="you@example.com">
        Used as your reply-to address.
      </TextRow>
      <SettingRow
        label="Time zone"
        hint={`That of your business, also while you travel: phone hours, workflows, campaigns and reminders go by it. System default: ${SYSTEM_TIME_ZONE}.`}
      >
        <TimeZonePicker value={draft.timezone} onChange={(zone) => set("timezone", zone)} />
      </SettingRow>
      <SelectRow {...form} field="country" label="Country" options={COUNTRIES}>
        Phone numbers without a country code are read as numbers of this country, and addresses that
        name none lie there.
      </SelectRow>
      <SelectRow {...form} field="default_screen" label="Default landing screen" options={SCREENS}>
        Where the app opens at launch.
      </SelectRow>
      <SwitchRow {...form} field="confirm_deletes" label="Confirm before deletes">
        Adds a confirm step for destructive actions.
      </SwitchRow>
      <AnalyticsOptInToggle />
      <SwitchRow {...form} field="close_to_tray" label="Keep running in the tray">
        Closing the window keeps Halvery running in the system tray, so calls and texts still reach
        you. Quit from the tray icon. Windows and Linux.
      </SwitchRow>
    </>
  );
}

interface RowProps extends PreferencesInput {
  field: keyof Preferences;
  label: string;
  /** The text below the label. */
  children?: ReactNode;
}

interface TextRowProps extends RowProps {
  placeholder: string;
  type?: string;
  maxLength?: number;
}

const TextRow = ({ draft, set, field, label, children, ...input }: TextRowProps) => (
  <SettingRow label={label} hint={children}>
    <TextInput
      {...input}
      aria-label={label}
      value={draft[field]}
      onChange={({ target }) => set(field, target.value)}
      className="max-w-90"
    />
  </SettingRow>
);

interface SelectRowProps extends RowProps {
  options: readonly (readonly [value: string, label: string])[];
}

const SelectRow = ({ draft, set, field, label, children, options }: SelectRowProps) => (
  <SettingRow label={label} hint={children}>
    <SelectInput
      aria-label={label}
      value={draft[field]}
      onChange={({ target }) => set(field, target.value)}
      className="max-w-90"
    >
      {options.map(([value, name]) => (
        <option key={value} value={value}>
          {name}
        </option>
      ))}
    </SelectInput>
  </SettingRow>
);

const SwitchRow = ({ draft, set, field, label, children }: RowProps) => (
  <SettingRow label={label} hint={children}>
    <Switch
      label={label}
      checked={draft[field] !== "0"}
      onChange={(on) => set(field, on ? "1" : "0")}
    />
  </SettingRow>
);
