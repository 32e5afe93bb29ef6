import { type FormEvent, useId, useState } from "react";
import { toast } from "sonner";
import type { SendingDomain, SendingSettings } from "../../../../domain/api/campaigns/sending.ts";
import { apiClient } from "../../../api/client.ts";
import { useAdding } from "../../../records/form/use-adding.ts";
import { useChange } from "../../../records/form/use-change.ts";
import { useSettingsData } from "../../../settings/index.ts";
import { Button, DangerLinkButton } from "../../../ui/button.tsx";
import { FormField } from "../../../ui/form.tsx";
import { TextInput } from "../../../ui/input.tsx";
import { SettingRow } from "../../../ui/page.tsx";

/** Returns whether the limit was stored. `name` is the limit's name in messages. */
type Save = (
  name: string,
  cap: number | null,
  store: () => Promise<SendingSettings>,
) => Promise<boolean>;

export function DailyLimits({ domains }: { domains: readonly SendingDomain[] }) {
  const { data: settings, state, change } = useSettingsData(() => apiClient.sendingSettings.get());
  if (!settings) return state;
  const save: Save = (name, cap, store) =>
    change(store, {
      done: cap === null ? `${name} removed.` : `${name} set to ${cap}.`,
      failed: "Could not save the limit.",
      itemName: name,
    });
  const hasDomains = domains.length > 1 || settings.domain_caps.length > 0;
  return (
    <>
      <AccountLimit settings={settings} save={save} />
      {hasDomains && <DomainLimits settings={settings} domains={domains} save={save} />}
    </>
  );
}

/** Returns null for an empty field, and undefined if the text is no whole number. */
function readCap(typed: string): number | null | undefined {
  const text = typed.trim();
  if (!text) return null;
  return /^\d+$/.test(text) ? Number(text) : undefined;
}

const capText = (cap: number | null) => (cap === null ? "" : String(cap));

interface AccountLimitProps {
  settings: SendingSettings;
  save: Save;
}

function AccountLimit({ settings, save }: AccountLimitProps) {
  const { daily_email_send_cap: cap, sent_today, remaining_today, timezone } = settings;
  const [stored, setStored] = useState(cap);
  const [text, setText] = useState(() => capText(cap));
  const [isSaving, setSaving] = useState(false);
  const typedCap = readCap(text);
  const change = useChange({ daily_email_send_cap: stored });
  async function set(next: number | null) {
    setSaving(true);
    const isStored = await save("Daily limit", next, () =>
      change({ daily_email_send_cap: next }, ({ before }) =>
        apiClient.sendingSettings.update(next, undefined, before),
      ),
    );
    setSaving(false);
    if (!isStored) return;
    setStored(next);
    // Keep a number that the user has typed meanwhile.
    setText((now) => (now === text ? capText(next) : now));
  }
  return (
    <SettingRow
      label="Emails per day"
      hint="Recipients over the limit stay queued and go out on following days — nothing is skipped or cancelled. SMS campaigns are not counted."
    >
      <TextInput
        aria-label="Emails per day"
        inputMode="numeric"
        placeholder="No limit"
        value={text}
        onChange={({ target }) => setText(target.value)}
        className="w-32!"
      />
      <Button
        disabled={isSaving || typedCap === undefined}
        onClick={() => typedCap !== undefined && set(typedCap)}
      >
        {isSaving ? "Saving…" : "Save"}
      </Button>
      {cap !== null && (
        <DangerLinkButton disabled={isSaving} onClick={() => set(null)}>
          Remove limit
        </DangerLinkButton>
      )}
      {typedCap === undefined && (
        <p role="alert" className="w-full text-danger text-small">
          Enter a whole number of emails, or leave it blank for no limit.
        </p>
      )}
      <p className="w-full text-second">
        {sent_today.toLocaleString()} sent today ·{" "}
        {cap === null
          ? "no limit set."
          : `${remaining_today?.toLocaleString()} left. Resets at midnight ${timezone}.`}
      </p>
    </SettingRow>
  );
}

interface DomainLimitsProps {
  settings: SendingSettings;
  domains: readonly SendingDomain[];
  save: Save;
}

function DomainLimits({ settings, domains, save }: DomainLimitsProps) {
  const listId = useId();
  const form = useAdding({ domain: "", limit: "" });
  /** Also sends the limit that the list shows, so that the service notices if somebody else has changed it. */
  function change(name: string, next: number | null) {
    const cap = settings.domain_caps.find((limit) => limit.domain === name)?.cap ?? null;
    return save(`Limit for ${name}`, next, () =>
      apiClient.sendingSettings.update(next, name, { daily_email_send_cap: cap }),
    );
  }
  function add(event: FormEvent) {
    event.preventDefault();
    const name = form.values.domain.trim().toLowerCase();
    const cap = readCap(form.values.limit);
    if (name && cap != null) void form.add(() => change(name, cap));
    else toast.error("Enter a domain and a whole number of emails.");
  }
  return (
    <div className="border-line border-t pt-3">
      <h3 className="font-medium">Per-domain limits</h3>
      <p className="text-muted text-small">
        Reputation belongs to the domain, not the account. Give each sending domain its own daily
        budget so one cannot spend another’s. These sit inside the account limit above: an email
        goes out only if it fits under both. A domain without its own limit is held by the account
        limit alone.
      </p>
      <ul className="my-2">
        {settings.domain_caps.map((limit) => (
          <li key={limit.domain} className="flex flex-wrap items-center gap-x-3 leading-7">
            <span className="font-medium">{limit.domain}</span>
            <span className="flex-1 text-second">
              {limit.sent_today.toLocaleString()} sent today ·{" "}
              {limit.remaining_today.toLocaleString()} left of {limit.cap.toLocaleString()}
            </span>
            <DangerLinkButton onClick={() => change(limit.domain, null)}>Remove</DangerLinkButton>
          </li>
        ))}
      </ul>
      <form onSubmit={add} className="flex flex-wrap items-end gap-2">
        <FormField label="Domain" className="flex-1">
          <TextInput
            list={listId}
            autoComplete="off"
            placeholder="yourbusiness.example"
            value={form.values.domain}
            onChange={({ target }) => form.set({ domain: target.value })}
          />
        </FormField>
        <datalist id={listId}>
          {domains.map(({ name }) => (
            <option key={name} value={name} />
          ))}
        </datalist>
        <FormField label="Emails per day" className="w-32">
          <TextInput
            inputMode="numeric"
            placeholder="20"
            value={form.values.limit}
            onChange={({ target }) => form.set({ limit: target.value })}
          />
        </FormField>
        <Button type="submit">Set limit</Button>
      </form>
    </div>
  );
}
