/** Connects a mailbox by its password, or stores a new password for a connected one. */
import { useState } from "react";
import { toast } from "sonner";
import type { EmailAccount } from "../../../bridge/contract/email.ts";
import { apiClient } from "../../api/client.ts";
import { PrimaryButton } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { ExternalLink } from "../../ui/external-link.tsx";
import { FormNotice } from "../../ui/form.tsx";
import { SelectInput } from "../../ui/input.tsx";
import { SettingRow } from "../../ui/page.tsx";
import { CUSTOM, MAIL_PROVIDER_PRESETS } from "./providers.ts";
import { ServerRows, type Servers, TextRow } from "./server-rows.tsx";

interface MailboxConnectFormProps {
  onConnected: () => void;
  /** The connected mailbox whose password is entered again. */
  prefill?: EmailAccount;
}

export function MailboxConnectForm({ onConnected, prefill }: MailboxConnectFormProps) {
  const [providerId, setProviderId] = useState(prefill ? CUSTOM.id : "gmail");
  const [email, setEmail] = useState(prefill?.email ?? "");
  const [name, setName] = useState(prefill?.display_name ?? "");
  /** Null until the user types one. Until then, the email address is used. */
  const [username, setUsername] = useState<string | null>(prefill?.username ?? null);
  const [password, setPassword] = useState("");
  const [custom, setCustom] = useState<Servers>(prefill ?? CUSTOM);
  const [isSaving, setSaving] = useState(false);
  const provider = MAIL_PROVIDER_PRESETS.find(({ id }) => id === providerId) ?? CUSTOM;
  const isCustom = provider === CUSTOM;

  async function save() {
    const servers = isCustom ? custom : provider;
    const mailbox = {
      email: email.trim(),
      display_name: name.trim() || null,
      imap_host: servers.imap_host.trim(),
      imap_port: servers.imap_port,
      imap_secure: servers.imap_secure,
      smtp_host: servers.smtp_host.trim(),
      smtp_port: servers.smtp_port,
      smtp_secure: servers.smtp_secure,
      username: username?.trim() || email.trim(),
      password,
    };
    const missing = [
      [mailbox.email, "Email"],
      [password, "Password"],
      [mailbox.imap_host, "IMAP host"],
      [mailbox.smtp_host, "SMTP host"],
    ].find(([value]) => !value);
    if (missing) return void toast.error(`${missing[1]} is required.`);
    setSaving(true);
    try {
      await apiClient.email.configure(mailbox);
      toast("Email account connected.");
      onConnected();
    } catch (failure) {
      // Stays longer, because the message says what to do.
      toast.error(cleanErrorMessage(failure, "Could not connect."), { duration: 10_000 });
    } finally {
      setSaving(false);
    }
  }

  return (
    <form
      noValidate
      onSubmit={(event) => {
        event.preventDefault();
        save();
      }}
    >
      <SettingRow label="Provider">
        <SelectInput
          aria-label="Provider"
          value={providerId}
          onChange={({ target }) => {
            setProviderId(target.value);
            if (target.value === CUSTOM.id) setCustom(CUSTOM);
          }}
        >
          {MAIL_PROVIDER_PRESETS.map(({ id, name: label }) => (
            <option key={id} value={id}>
              {label}
            </option>
          ))}
        </SelectInput>
      </SettingRow>
      {provider.note && (
        <div className="pb-3">
          <FormNotice>
            {provider.note}{" "}
            {provider.app_password_url && (
              <ExternalLink href={provider.app_password_url} className="whitespace-nowrap">
                Setup guide ↗
              </ExternalLink>
            )}
          </FormNotice>
        </div>
      )}
      <TextRow
        label="Email address"
        hint="Used in the From header and IMAP/SMTP login by default."
        type="email"
        autoComplete="off"
        placeholder="you@example.com"
        value={email}
        onText={setEmail}
      />
      <TextRow
        label="Display name"
        hint="Optional — shown to recipients, like Ada Reyes <ada@example.com>."
        value={name}
        onText={setName}
      />
      <TextRow
        label="Username"
        hint="Usually your full email address. Some providers use just the part before @."
        autoComplete="off"
        placeholder="you@example.com"
        value={username ?? email}
        onText={setUsername}
      />
      <TextRow
        label="Password"
        hint="App-specific password for Gmail / iCloud / Yahoo. Halvery stores it encrypted, and reads and sends your mail with it."
        type="password"
        autoComplete="new-password"
        autoFocus={Boolean(prefill)}
        placeholder={"•".repeat(12)}
        value={password}
        onText={setPassword}
      />
      {isCustom && <ServerRows servers={custom} onChange={setCustom} />}
      <div className="flex flex-wrap items-center gap-x-4 gap-y-2 border-line border-t pt-4">
        <PrimaryButton loading={isSaving} loadingLabel="Testing & saving…">
          Test & save
        </PrimaryButton>
        <span role="status" className="text-muted text-small">
          {isSaving
            ? "Verifying IMAP + SMTP connections…"
            : "We'll verify both inboxes before saving. Nothing is stored on failure."}
        </span>
      </div>
    </form>
  );
}
