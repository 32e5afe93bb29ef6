/** Connects a calendar at Google or Microsoft, which is then synced in both directions. */
import { type ReactNode, useState } from "react";
import { toast } from "sonner";
import type { CalendarConnectionReply, CalendarSyncReply } from "../../../domain/api/calendar.ts";
import { apiClient } from "../../api/client.ts";
import { confirmDelete } from "../../records/confirm-delete.ts";
import { useConfirmConnections } from "../../stores/confirm-connections.ts";
import { Button, DangerLinkButton, PrimaryButton } from "../../ui/button.tsx";
import { confirm } from "../../ui/confirm.ts";
import { relativeTimeText } from "../../ui/dates.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { Callout, SettingsSection } from "../../ui/page.tsx";
import { StatusPill } from "../../ui/pill.tsx";
import { useLoad } from "../../ui/use-load.ts";

interface CardTexts {
  title: string;
  sub: ReactNode;
  lead: string;
  /** The advantages of connecting, as a list. */
  promises: readonly string[];
  connect: string;
  note: string;
  opening: string;
  disconnect: () => Promise<boolean>;
  /** Shown after an error that another try may fix. */
  retry?: string;
  synced: (counts: CalendarSyncReply) => string;
  /** Shown below a connected calendar. */
  more: (status: CalendarConnectionReply) => ReactNode;
}

interface OutsideCalendarCardProps {
  calendar: Pick<
    typeof apiClient.microsoftCalendar,
    "status" | "connect" | "syncNow" | "disconnect"
  >;
  words: CardTexts;
}

function OutsideCalendarCard({ calendar, words }: OutsideCalendarCardProps) {
  const load = useLoad(() => calendar.status(), []);
  const [busy, setBusy] = useState<"sync" | "disconnect" | null>(null);
  const { reload } = load;
  useConfirmConnections(reload);
  if (load.state === "loading") return null;
  if (load.state === "failed") {
    return (
      <SettingsSection title={words.title}>
        <FailureLine onRetry={reload}>{load.error}</FailureLine>
      </SettingsSection>
    );
  }
  const status = load.value;
  if (!status.configured && !status.connected) return null;

  async function connect() {
    try {
      await calendar.connect();
      toast.info(words.opening);
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not open browser."));
    }
  }
  async function sync() {
    setBusy("sync");
    try {
      toast.success(words.synced(await calendar.syncNow()));
    } catch (failure) {
      toast.error(`Sync failed: ${cleanErrorMessage(failure)}`);
    }
    setBusy(null);
    reload();
  }
  async function disconnect() {
    if (!(await words.disconnect())) return;
    setBusy("disconnect");
    try {
      await calendar.disconnect();
      toast.success("Disconnected.");
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Disconnect failed."));
    }
    setBusy(null);
    reload();
  }

  if (!status.connected) {
    return (
      <SettingsSection title={words.title} sub={words.sub}>
        <p className="mb-2 font-medium">{words.lead}</p>
        <ul className="mb-4 flex list-disc flex-col gap-1 pl-5 text-second">
          {words.promises.map((promise) => (
            <li key={promise}>{promise}</li>
          ))}
        </ul>
        <PrimaryButton type="button" onClick={connect}>
          {words.connect}
        </PrimaryButton>
        <p className="mt-2 text-muted text-small">{words.note}</p>
      </SettingsSection>
    );
  }
  const { email, last_sync_at, last_sync_error, needs_reconnect } = status;
  return (
    <SettingsSection title={words.title} sub={words.sub}>
      <div className="flex flex-wrap items-center gap-3 rounded-lg border border-line px-5 py-4">
        <div className="min-w-0 flex-1">
          <div className="flex items-center gap-2 font-medium">
            <span className="truncate">{email ?? "Connected"}</span>
            <StatusPill tone={needs_reconnect ? "warning" : "success"}>
              {needs_reconnect ? "needs reconnect" : "active"}
            </StatusPill>
          </div>
          <p className="text-muted text-small">
            Last sync {last_sync_at ? relativeTimeText(last_sync_at) : "never"}
          </p>
        </div>
        {needs_reconnect ? (
          <Button variant="accent" onClick={connect}>
            Reconnect
          </Button>
        ) : (
          <Button disabled={busy !== null} onClick={sync}>
            {busy === "sync" ? "Syncing…" : "Sync now"}
          </Button>
        )}
        <DangerLinkButton disabled={busy !== null} onClick={disconnect}>
          Disconnect
        </DangerLinkButton>
      </div>
      {last_sync_error && (
        <div className="mt-3">
          <Callout
            title="Last sync had an issue:"
            body={[last_sync_error, !needs_reconnect && words.retry].filter(Boolean).join(" ")}
          />
        </div>
      )}
      <div className="mt-3 flex flex-col gap-2 text-muted text-small">{words.more(status)}</div>
    </SettingsSection>
  );
}

export const GoogleCalendarCard = () => (
  <OutsideCalendarCard calendar={apiClient.googleCalendar} words={GOOGLE} />
);
export const MicrosoftCalendarCard = () => (
  <OutsideCalendarCard calendar={apiClient.microsoftCalendar} words={MICROSOFT} />
);

const GOOGLE: CardTexts = {
  title: "Google Calendar",
  sub: "Two-way sync: Halvery tasks, events, and appointments push to your Google Calendar — and changes you make in Google Calendar sync back.",
  lead: "One click, then everything syncs in the background.",
  promises: [
    "Tasks with due dates show up as all-day events on your calendar.",
    "Events + appointments show up as timed events at the right time.",
    "Reschedule in Google Calendar → it syncs back to Halvery.",
    "Completed tasks show with a checkmark prefix.",
  ],
  connect: "Connect Google Calendar",
  note: "Opens Google's sign-in in your default browser. We never see your Google password.",
  opening: "Opening Google Calendar consent in your browser…",
  disconnect: () =>
    confirmDelete({
      title: "Disconnect Google Calendar?",
      body: "We stop syncing immediately. Events we previously created in your calendar stay there — you can delete them in Google Calendar manually if you want.",
      confirmLabel: "Disconnect",
    }),
  retry:
    "Try Sync now. If it keeps failing, disconnect and reconnect — your Google session token may have expired.",
  synced: ({ inserted, updated, deleted, ignored }) =>
    `Sync · ${inserted + updated + deleted} updated, ${ignored} third-party events ignored`,
  more: () => (
    <>
      <p>
        <strong className="font-medium text-second">Sync timing.</strong> Tasks, events and meetings
        you create or edit in Halvery reach Google within a few seconds. Events you add or change in
        Google come in within a minute or two; Sync now pulls them immediately.
      </p>
      <p>
        <strong className="font-medium text-second">What's not synced.</strong> Other calendars in
        your Google account, past events, repeating events, invites you declined or haven't
        answered, and Google's special entries (birthdays, out of office, focus time). Those still
        show on your calendar as grey Google entries.
      </p>
    </>
  ),
};

const MICROSOFT: CardTexts = {
  title: "Microsoft 365 and Outlook.com",
  sub: (
    <>
      The same two-way sync, for a work, school or personal Microsoft account. A{" "}
      <strong>Microsoft Teams</strong> meeting type then gets a Teams link per booking.
    </>
  ),
  lead: "Sign in with Microsoft once; it syncs in the background.",
  promises: [
    "Tasks, events and appointments go onto your default Outlook calendar.",
    "Move or delete them in Outlook and Halvery follows; events you add in Outlook come in.",
    "A repeating series goes date by date; a repeating Outlook event is not imported yet.",
    "Separate from your Outlook mailbox: connecting one does not connect the other.",
  ],
  connect: "Sign in with Microsoft",
  note: "Opens Microsoft's sign-in in your browser. Halvery never sees your password.",
  opening: "Opening Microsoft sign-in in your browser…",
  disconnect: () =>
    confirm({
      title: "Disconnect your Microsoft calendar?",
      body: "Syncing stops now. Events already on your Outlook calendar stay there.",
      confirmLabel: "Disconnect",
    }),
  synced: ({ inserted, updated, deleted }) =>
    `Sync · ${inserted} added, ${updated} updated, ${deleted} removed`,
  more: ({ teams_available }) =>
    teams_available ? (
      <p>Teams meetings available</p>
    ) : (
      <p>
        <strong className="font-medium text-second">No Teams link on this account.</strong> This
        calendar offers no online meetings, as is common on a personal Microsoft account, so a
        Microsoft Teams meeting type books without a link. A work or school account has Teams.
      </p>
    ),
};
