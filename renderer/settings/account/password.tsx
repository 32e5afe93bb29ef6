/** Replaces the password of the account. */
import { useEffect, useState } from "react";
import { bridge } from "../../api/forward.ts";
import { Checkbox } from "../../ui/choice.tsx";
import { FormField } from "../../ui/form.tsx";
import { NEW_CALENDAR_LINK, useCalendarLink } from "./calendar-link.ts";
import { AccountForm, OpeningLine, PasswordInput } from "./form.tsx";
import { useRequest } from "./use-request.ts";

const SHORTEST = 8;
const DONE_SHOWS = 1500;

interface PasswordChangeProps {
  userId: string;
  /** All other sign-ins have ended with it. */
  onChanged: () => void;
}

export const PasswordChange = (props: PasswordChangeProps) => (
  <OpeningLine label="Change password">
    {(close) => <PasswordForm {...props} onClose={close} />}
  </OpeningLine>
);

function PasswordForm(props: PasswordChangeProps & { onClose: () => void }) {
  const { userId, onChanged, onClose } = props;
  const request = useRequest();
  const [current, setCurrent] = useState("");
  const [next, setNext] = useState("");
  const [again, setAgain] = useState("");
  const [isDone, setDone] = useState(false);
  const calendarLink = useCalendarLink();
  // Whoever works alone would miss appointments on their phone.
  const [renewsLink, setRenewsLink] = useState(false);

  useEffect(() => {
    if (!isDone) return;
    const timer = setTimeout(onClose, DONE_SHOWS);
    return () => clearTimeout(timer);
  }, [isDone]);

  async function update() {
    if (!(await request.ask(() => bridge.auth.changePassword(userId, current, next)))) return;
    setDone(true);
    onChanged();
    if (renewsLink) await calendarLink.renew();
  }

  return (
    <AccountForm
      title="Change password"
      hint="Everybody else who is signed in to your account is signed out, and assistants have to be connected again."
      request={request}
      submit="Update password"
      busyLabel="Saving…"
      ready={current !== "" && next.length >= SHORTEST && again === next && !isDone}
      onSubmit={update}
      onCancel={onClose}
    >
      <FormField label="Current password">
        <PasswordInput autoFocus value={current} onChange={setCurrent} />
      </FormField>
      <FormField label="New password (8+ chars)">
        <PasswordInput isNew value={next} onChange={setNext} />
      </FormField>
      <FormField label="Confirm new password">
        <PasswordInput isNew value={again} onChange={setAgain} />
      </FormField>
      {next !== "" && next.length < SHORTEST && (
        <p className="text-small text-warning">Password must be at least 8 characters.</p>
      )}
      {again !== "" && again !== next && (
        <p className="text-small text-warning">Passwords don't match.</p>
      )}
      {calendarLink.isThere && (
        <Checkbox checked={renewsLink} onChange={setRenewsLink} label={NEW_CALENDAR_LINK} />
      )}
      {isDone && (
        <p role="status" className="text-success">
          Password changed.
        </p>
      )}
    </AccountForm>
  );
}
