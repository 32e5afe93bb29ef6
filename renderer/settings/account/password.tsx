import { useEffect, useState } from "react";
import { bridge } from "../../api/forward.ts";
import { Checkbox } from "../../ui/choice.tsx";
import { FormField } from "../../ui/form.tsx";
import { NEW_CALENDAR_LINK, useCalendarLink } from "./calendar-link.ts";
import { AccountForm, ExpandableForm, PasswordInput } from "./form.tsx";
import { useRequest } from "./use-request.ts";

const MIN_LENGTH = 8;
const CLOSE_AFTER_MS = 1500;

interface PasswordChangeProps {
  userId: string;
  /** Changing the password also signs out all other devices. */
  onChanged: () => void;
}

export const PasswordChange = (props: PasswordChangeProps) => (
  <ExpandableForm label="Change password">
    {(close) => <PasswordForm {...props} onClose={close} />}
  </ExpandableForm>
);

function PasswordForm(props: PasswordChangeProps & { onClose: () => void }) {
  const { userId, onChanged, onClose } = props;
  const request = useRequest();
  const [current, setCurrent] = useState("");
  const [next, setNext] = useState("");
  const [confirmation, setConfirmation] = useState("");
  const [isDone, setDone] = useState(false);
  const calendarLink = useCalendarLink();
  // Off by default, because users would miss appointments on their phone until they add the new link there.
  const [renewsLink, setRenewsLink] = useState(false);

  useEffect(() => {
    if (!isDone) return;
    const timer = setTimeout(onClose, CLOSE_AFTER_MS);
    return () => clearTimeout(timer);
  }, [isDone]);

  async function update() {
    if (!(await request.run(() => bridge.auth.changePassword(userId, current, next)))) return;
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
      ready={current !== "" && next.length >= MIN_LENGTH && confirmation === next && !isDone}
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
        <PasswordInput isNew value={confirmation} onChange={setConfirmation} />
      </FormField>
      {next !== "" && next.length < MIN_LENGTH && (
        <p className="text-small text-warning">Password must be at least 8 characters.</p>
      )}
      {confirmation !== "" && confirmation !== next && (
        <p className="text-small text-warning">Passwords don't match.</p>
      )}
      {calendarLink.hasLink && (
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
