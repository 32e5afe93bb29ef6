/** The form that both screens before the app share. */
import { type FormEvent, type ReactNode, useState } from "react";
import type { AuthUser } from "../../../bridge/contract/session.ts";
import type { IpcFailure } from "../../../bridge/result.ts";
import { PrimaryButton } from "../../ui/button.tsx";
import { FormField, FormNotice } from "../../ui/form.tsx";
import { TextInput } from "../../ui/input.tsx";
import { cleanErrorMessage } from "../api/error-text.ts";

interface AccountFormProps {
  title: string;
  withName?: boolean;
  /** What to tell beforehand. */
  notice?: string;
  send: (fields: {
    email: string;
    password: string;
    name: string;
  }) => Promise<{ ok: true; user: AuthUser | null; message?: string | null } | IpcFailure>;
  onSignedIn: (user: AuthUser) => Promise<void>;
  children: ReactNode;
}

export function AccountForm(props: AccountFormProps) {
  const { title, withName, send, onSignedIn, children } = props;
  const [notice, setNotice] = useState(props.notice);
  const [sending, setSending] = useState(false);

  async function submit(event: FormEvent<HTMLFormElement>) {
    event.preventDefault();
    const fields = new FormData(event.currentTarget);
    const field = (name: string) => String(fields.get(name) ?? "");
    setSending(true);
    setNotice(undefined);
    try {
      const reply = await send({
        email: field("email"),
        password: field("password"),
        name: field("name"),
      });
      if (reply.ok && reply.user) await onSignedIn(reply.user);
      else setNotice(reply.message ?? "Confirm your email address, then sign in.");
    } catch (failure) {
      setNotice(cleanErrorMessage(failure));
    }
    setSending(false);
  }

  return (
    <main className="grid min-h-dvh place-items-center">
      <form
        onSubmit={submit}
        className="flex w-100 max-w-full flex-col gap-3 rounded-lg border border-edge bg-sheet p-8"
      >
        <h1 className="text-title">{title}</h1>
        {notice && <FormNotice tone="warn">{notice}</FormNotice>}
        {withName && (
          <FormField label="Name">
            <TextInput name="name" autoComplete="name" />
          </FormField>
        )}
        <FormField label="Email">
          <TextInput name="email" type="email" autoComplete="email" required />
        </FormField>
        <FormField label="Password">
          <TextInput
            name="password"
            type="password"
            autoComplete={withName ? "new-password" : "current-password"}
            required
          />
        </FormField>
        <PrimaryButton loading={sending} loadingLabel="One moment…">
          {title}
        </PrimaryButton>
        {children}
      </form>
    </main>
  );
}
