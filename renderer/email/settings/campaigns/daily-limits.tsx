/** How many campaign mails may go out a day, in all and from each domain. */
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

/** Returns whether it was stored. */
type Save = (
  what: string,
  cap: number | null,
  store: () => Promise<SendingSettings>,
) => Promise<boolean>;

export function DailyLimits({ domains }: { domains: readonly SendingDomain[] }) {
  const { data: settings, state, change } = useSettingsData(() => apiClient.sendingSettings.get());
  if (!settings) return state;
  const save: Save = (what, cap, store) =>
    change(store, {
      done: cap === null ? `${what} removed.` : `${what} set to ${cap}.`,
      failed: "Could not save the limit.",
      named: what,
    });
  const hasDomains = domains.length > 1 || settings.domain_caps.length > 0;
  return (
    <>
      <AccountLimit settings={settings} save={save} />
      {hasDomains && <DomainLimits settings={settings} domains={domains} save={save} />}
    </>
  );
}

/** Null for an empty field, undefined for what is no such number. */
function readCap(typed: string): number | null | undefined {
  const text = typed.trim();
  if (!text) return null;
  return /^\d+$/.test(text) ? Number(text) : undefined;
}

const shownCap = (cap: number | null) => (cap === null ? "" : String(cap));

interface AccountLimitProps {
  settings: SendingSettings;
  save: Save;
}

function AccountLimit({ settings, save }: AccountLimitProps) {
  const { daily_email_send_cap: cap, sent_today, remaining_today, timezone } = settings;
  const [began, setBegan] = useState(cap);
  const [text, setText] = useState(() => shownCap(cap));
  const [isSaving, setSaving] = useState(false);
  const read = readCap(text);
  const change = useChange({ daily_email_send_cap: began });
  async function set(next: number | null) {
    setSaving(true);
    const isStored = await save("Daily limit", next, () =>
      change({ daily_email_send_cap: next }, ({ before }) =>
        apiClient.sendingSettings.update(next, undefined, before),
      ),
    );
    setSaving(false);
    if (!isStored) return;
    setBegan(next);
    // Another one may have been typed meanwhile.
    setText((now) => (now === text ? shownCap(next) : now));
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
        disabled={isSaving || read === undefined}
        onClick={() => read !== undefined && set(read)}
      >
        {isSaving ? "Saving…" : "Save"}
      </Button>
      {cap !== null && (
        <DangerLinkButton disabled={isSaving} onClick={() => set(null)}>
          Remove limit
        </DangerLinkButton>
      )}
      {read === undefined && (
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
  /** Told from what the list shows, which is read anew after each try. */
  function change(name: string, next: number | null) {
    const cap = settings.domain_caps.find((one) => one.domain === name)?.cap ?? null;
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
        {settings.domain_caps.map((one) => (
          <li key={one.domain} className="flex flex-wrap items-center gap-x-3 leading-7">
            <span className="font-medium">{one.domain}</span>
            <span className="flex-1 text-second">
              {one.sent_today.toLocaleString()} sent today · {one.remaining_today.toLocaleString()}{" "}
              left of {one.cap.toLocaleString()}
            </span>
            <DangerLinkButton onClick={() => change(one.domain, null)}>Remove</DangerLinkButton>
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
