/** The private link by which other calendar apps read the user's meetings. */
import { useState } from "react";
import { toast } from "sonner";
import type { CalendarFeedReply } from "../../../domain/api/calendar.ts";
import { apiClient } from "../../api/client.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { copyToClipboard } from "../../ui/clipboard.ts";
import { confirm } from "../../ui/confirm.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { TextInput } from "../../ui/input.tsx";
import { SettingsSection } from "../../ui/page.tsx";
import { reachWords } from "../../ui/reach-note.tsx";
import { useLoad } from "../../ui/use-load.ts";

export function CalendarFeedCard() {
  const load = useLoad(() => apiClient.calendarFeed.get(), []);
  const google = useLoad(() => apiClient.googleCalendar.status(), []);
  const [busy, setBusy] = useState(false);
  if (load.state !== "loaded") return null;
  const { url, reach } = load.value;

  async function change(run: () => Promise<CalendarFeedReply>, success?: string) {
    setBusy(true);
    try {
      const reply = await run();
      load.state === "loaded" && load.change(() => reply);
      if (success) toast.success(success);
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not change the link"));
    }
    setBusy(false);
  }

  async function renew() {
    const sure = await confirm({
      title: "Get a new link?",
      body: "The current link stops working, so any calendar subscribed to it stops updating until you add the new one.",
      confirmLabel: "New link",
      danger: false,
    });
    if (sure) await change(apiClient.calendarFeed.create, "New link made");
  }

  async function turnOff() {
    const sure = await confirm({
      title: "Turn off the calendar link?",
      body: "Calendars subscribed to it stop updating, and their Halvery events disappear on their next refresh.",
      confirmLabel: "Turn off",
    });
    if (sure) await change(apiClient.calendarFeed.remove);
  }

  return (
    <SettingsSection
      className="mt-6!"
      title="Outlook and other calendar apps"
      sub="A private link any calendar app can subscribe to: your meetings and events from the last 30 days to six months ahead. Read-only, and the calendar app decides how often it looks again (usually every 30 minutes to a few hours). Anyone with the link can see those meetings' titles and places, so keep it to yourself; if it gets out, get a new one."
    >
      {url ? (
        <div className="flex flex-col gap-3">
          <div className="flex gap-2">
            <TextInput
              readOnly
              aria-label="Calendar link"
              className="font-mono"
              value={url}
              onFocus={(event) => event.target.select()}
            />
            <SecondaryButton onClick={() => copy(url)}>Copy</SecondaryButton>
          </div>
          {reach !== "everybody" && (
            <p className="text-warning">
              This link works {reachWords(reach)} only. Calendar apps on the web can't read it.
            </p>
          )}
          <div className="flex gap-2">
            <SecondaryButton disabled={busy} onClick={renew}>
              New link
            </SecondaryButton>
            <SecondaryButton disabled={busy} onClick={turnOff}>
              Turn off
            </SecondaryButton>
          </div>
          <p className="text-muted">
            In Outlook: Add calendar → Subscribe from web (or From internet), and paste the link.
            {google.state === "loaded" &&
              google.value.configured &&
              " In Google Calendar you don't need this; connect it above instead."}
          </p>
        </div>
      ) : (
        <PrimaryButton
          type="button"
          disabled={busy}
          onClick={() => change(apiClient.calendarFeed.create)}
        >
          Make a calendar link
        </PrimaryButton>
      )}
    </SettingsSection>
  );
}

async function copy(url: string): Promise<void> {
  if (await copyToClipboard(url)) toast.success("Link copied");
  else toast.error("Could not copy; select the link and copy it");
}
