/** Connects the user's Zoom account, in which bookings get their Zoom meetings. */
import { type FormEvent, useState } from "react";
import { toast } from "sonner";
import type { ZoomStatus } from "../../domain/api/calendar.ts";
import { apiClient } from "../api/client.ts";
import { replyOrThrow } from "../api/reply-or-throw.ts";
import { DangerLinkButton, PrimaryButton, SecondaryButton } from "../ui/button.tsx";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { ExternalLink } from "../ui/external-link.tsx";
import { FieldGrid, FormField, SecretField } from "../ui/form.tsx";
import { HelpLink } from "../ui/help.tsx";
import { AS_TYPED, TextInput } from "../ui/input.tsx";
import { StatusPill } from "../ui/pill.tsx";
import { useLoad } from "../ui/use-load.ts";
import { SetupRow } from "./setup-row.tsx";

const ZOOM_APPS_URL = "https://marketplace.zoom.us/develop/create";

export function ZoomConnection() {
  const load = useLoad(() => apiClient.zoom.status(), []);
  const [isOpen, setOpen] = useState(false);
  const [busy, setBusy] = useState<"test" | "remove" | null>(null);
  const status = load.state === "loaded" ? load.value : null;
  if (load.state === "loading") return null;
  const isConnected = status?.connected ?? false;

  async function run(name: "test" | "remove", work: () => Promise<void>, errorText: string) {
    setBusy(name);
    try {
      await work();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, errorText));
    }
    setBusy(null);
    load.reload();
  }
  const test = () =>
    run(
      "test",
      async () => {
        const { zoom_user_name, email } = await replyOrThrow(apiClient.zoom.test());
        const name = zoom_user_name || email;
        toast.success(`Zoom answers: meetings are scheduled as ${name}.`);
      },
      "Zoom did not answer.",
    );
  const remove = () =>
    run(
      "remove",
      async () => {
        await apiClient.zoom.remove();
        toast("Zoom disconnected. Meetings already made stay in your Zoom account.");
      },
      "Could not disconnect.",
    );

  return (
    <SetupRow
      title="Zoom"
      action={
        !isOpen && (
          <>
            {isConnected && (
              <DangerLinkButton disabled={busy !== null} onClick={remove} className="mr-1">
                {busy === "remove" ? "Removing…" : "Disconnect"}
              </DangerLinkButton>
            )}
            <HelpLink article="booking-links" className="px-1 text-second">
              How to get the keys
            </HelpLink>
            {isConnected && (
              <SecondaryButton size="sm" disabled={busy !== null} onClick={test}>
                {busy === "test" ? "Asking Zoom…" : "Test"}
              </SecondaryButton>
            )}
            <SecondaryButton size="sm" disabled={busy !== null} onClick={() => setOpen(true)}>
              {isConnected ? "Change keys" : "Connect Zoom"}
            </SecondaryButton>
          </>
        )
      }
      hint={
        <>
          {isConnected
            ? `Each booking on a Zoom meeting type gets a Zoom meeting of its own, scheduled as ${status?.zoom_user_name || status?.zoom_user}.`
            : "Pick Zoom as where a meeting happens and each booking gets a Zoom meeting of its own, in your Zoom account. Paste the keys from a Server-to-Server app in your Zoom account."}
          {status?.last_error && (
            <p className="text-warning">Last time Zoom was asked: {status.last_error}</p>
          )}
        </>
      }
      form={
        isOpen && (
          <KeysForm
            status={status}
            onCancel={() => setOpen(false)}
            onSaved={() => {
              setOpen(false);
              load.reload();
            }}
          />
        )
      }
    >
      <StatusPill tone={!isConnected ? "neutral" : status?.last_error ? "warning" : "success"}>
        {!isConnected ? "Not connected" : status?.last_error ? "Needs a look" : "Connected"}
      </StatusPill>
    </SetupRow>
  );
}

interface KeysFormProps {
  status: ZoomStatus | null;
  onCancel: () => void;
  onSaved: () => void;
}

function KeysForm({ status, onCancel, onSaved }: KeysFormProps) {
  const [keys, setKeys] = useState({
    account_id: status?.account_id ?? "",
    client_id: status?.client_id ?? "",
    client_secret: "",
    zoom_user: status?.zoom_user ?? "",
  });
  const [isSaving, setSaving] = useState(false);
  const isConnected = status?.connected ?? false;

  async function save(event: FormEvent) {
    event.preventDefault();
    const { client_secret, ...others } = Object.fromEntries(
      Object.entries(keys).map(([name, value]) => [name, value.trim()]),
    ) as typeof keys;
    const isComplete = Object.values(others).every(Boolean) && (client_secret || isConnected);
    if (!isComplete) return void toast.error("All four values are needed.");
    setSaving(true);
    try {
      const saved = await apiClient.zoom.save({
        ...others,
        ...(client_secret && { client_secret }),
      });
      toast.success(
        saved.zoom_user_name ? `Zoom connected as ${saved.zoom_user_name}.` : "Zoom connected.",
      );
      onSaved();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Zoom refused the keys."));
      setSaving(false);
    }
  }
  const field = (name: keyof typeof keys) => ({
    ...AS_TYPED,
    value: keys[name],
    disabled: isSaving,
    onChange: (event: { target: { value: string } }) =>
      setKeys({ ...keys, [name]: event.target.value }),
  });

  return (
    <form onSubmit={save} noValidate className="flex flex-col gap-3">
      <p className="text-second">
        In Zoom's <ExternalLink href={ZOOM_APPS_URL}>App Marketplace</ExternalLink>, make a
        Server-to-Server OAuth app, add the meeting and user scopes, activate it, and copy the three
        values here.
      </p>
      <FieldGrid>
        <FormField label="Account ID">
          <TextInput {...field("account_id")} />
        </FormField>
        <FormField label="Client ID">
          <TextInput {...field("client_id")} />
        </FormField>
        <SecretField
          label={`Client Secret${isConnected ? " · leave blank to keep the saved one" : ""}`}
          {...field("client_secret")}
        />
        <FormField label="Schedule meetings as">
          <TextInput
            {...field("zoom_user")}
            type="email"
            placeholder="The email you sign in to Zoom with"
          />
        </FormField>
      </FieldGrid>
      <div className="flex gap-2">
        <PrimaryButton loading={isSaving} loadingLabel="Checking with Zoom…">
          Save
        </PrimaryButton>
        <SecondaryButton disabled={isSaving} onClick={onCancel}>
          Cancel
        </SecondaryButton>
      </div>
      <p className="text-muted text-small">
        The secret is stored encrypted and never shown again. Halvery only ever makes, moves and
        removes the meetings your bookings create.
      </p>
    </form>
  );
}
