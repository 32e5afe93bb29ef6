import { useState } from "react";
import type { IpcResult } from "../../../bridge/result.ts";
import type { SignedInSession } from "../../../domain/api/identity.ts";
import { bridge } from "../../api/forward.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { confirmWithChoice } from "../../ui/confirm.ts";
import { shortDay } from "../../ui/dates.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { SettingsSection } from "../../ui/page.tsx";
import { StatusPill } from "../../ui/pill.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { NEW_CALENDAR_LINK, useCalendarLink } from "./calendar-link.ts";
import { unwrapReply, useRequest } from "./use-request.ts";

interface SignedInSessionsProps {
  onSignOutHere: () => void;
  /** Reloads the list when it changes. */
  changes: number;
}

const OTHERS = "others";

export function SignedInSessions({ onSignOutHere, changes }: SignedInSessionsProps) {
  const list = useLoad(() => unwrapReply(bridge.auth.sessionsList()), [changes], { keep: true });
  const { run, busy, error } = useRequest();
  const calendarLink = useCalendarLink();
  /** The id of the session that is being signed out, or `OTHERS`. */
  const [pending, setPending] = useState<string | null>(null);
  const [note, setNote] = useState<string | null>(null);
  const sessions = list.state === "loaded" ? list.value.sessions : [];
  const others = sessions.filter(({ current }) => !current).length;

  async function endSessions<Reply extends object>(
    target: string,
    work: () => Promise<IpcResult<Reply>>,
    toMessage: (reply: Reply) => string,
  ) {
    setPending(target);
    setNote(null);
    const reply = await run(work);
    if (reply) setNote(toMessage(reply));
    setPending(null);
    list.reload();
    return reply !== null;
  }

  function signOut({ id, current, device }: SignedInSession) {
    if (current) return onSignOutHere();
    void endSessions(
      id,
      () => bridge.auth.sessionSignOut(id),
      () => `${device} signed out.`,
    );
  }

  async function signOutOthers() {
    const { ok, checked } = await confirmWithChoice({
      title:
        others === 1 ? "Sign out the other sign-in?" : `Sign out all ${others} other sign-ins?`,
      body: "Every browser and app signed in to this account, except this computer, will need the password again. Assistants have to be connected again.",
      confirmLabel: "Sign them out",
      choice: {
        label: NEW_CALENDAR_LINK,
        load: async () => ({ show: calendarLink.hasLink, isTicked: true }),
      },
    });
    if (!ok) return;
    const hasEnded = await endSessions(
      OTHERS,
      () => bridge.auth.sessionsSignOutOthers(),
      ({ signed_out: count }) =>
        count === 1 ? "1 other sign-in ended." : `${count} other sign-ins ended.`,
    );
    if (hasEnded && checked) await calendarLink.renew();
  }

  return (
    <SettingsSection
      title="Where you're signed in"
      sub="Every browser and app signed in to this account. Sign out one you don't recognise, or no longer use. Whoever knows your password can sign in again until you change it."
    >
      {list.state === "loading" && <p className="text-muted">Loading…</p>}
      {(list.state === "failed" || (list.state === "loaded" && list.error)) && (
        <FailureLine onRetry={list.reload}>{list.error}</FailureLine>
      )}
      {list.state === "loaded" && !list.error && (
        <Card className="divide-y divide-line">
          {sessions.map((session) => (
            <SessionRow
              key={session.id}
              session={session}
              disabled={busy}
              isEnding={pending === session.id}
              onSignOut={() => signOut(session)}
            />
          ))}
          {others > 0 && (
            <div className="flex items-center gap-4 px-4 py-3 max-md:flex-wrap">
              <div className="min-w-0 flex-1">
                <h3 className="font-semibold">Sign out everywhere else</h3>
                <p className="text-second">Ends every sign-in except this computer.</p>
              </div>
              <SecondaryButton disabled={busy} onClick={signOutOthers}>
                {pending === OTHERS
                  ? "Signing out…"
                  : others === 1
                    ? "Sign out the other"
                    : `Sign out all ${others} others`}
              </SecondaryButton>
            </div>
          )}
        </Card>
      )}
      {error ? (
        <p role="alert" className="mt-3 text-danger">
          {error}
        </p>
      ) : (
        note && (
          <p role="status" className="mt-3 text-success">
            {note}
          </p>
        )
      )}
    </SettingsSection>
  );
}

interface SessionRowProps {
  session: SignedInSession;
  disabled: boolean;
  isEnding: boolean;
  onSignOut: () => void;
}

function SessionRow({ session, disabled, isEnding, onSignOut }: SessionRowProps) {
  const { device, current, created_at, last_used_at } = session;
  const since = shortDay(created_at);
  const used = !current && shortDay(last_used_at);
  const dates = [since && `Signed in ${since}`, used && `last used ${used}`].filter(Boolean);
  return (
    <div className="flex min-h-12 items-center gap-4 px-4 py-2.5">
      <div className="min-w-0 flex-1">
        <div className="flex flex-wrap items-center gap-x-2 gap-y-1">
          <span className="wrap-anywhere font-semibold">{device}</span>
          {current && <StatusPill tone="success">This computer</StatusPill>}
        </div>
        {dates.length > 0 && <p className="text-muted text-small">{dates.join(" · ")}</p>}
      </div>
      <SecondaryButton
        danger={current}
        size="sm"
        aria-label={`Sign out ${device}`}
        disabled={disabled}
        onClick={onSignOut}
      >
        {isEnding ? "Signing out…" : "Sign out"}
      </SecondaryButton>
    </div>
  );
}
