/** The frame of the account's forms, and the line that opens one in its own place. */
import { ChevronRight } from "lucide-react";
import { type ReactNode, useState } from "react";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { TextInput } from "../../ui/input.tsx";
import type { RequestState } from "./use-request.ts";

interface AccountFormProps {
  title: string;
  hint?: ReactNode;
  request: Pick<RequestState, "busy" | "error">;
  submit: string;
  busyLabel: string;
  ready: boolean;
  danger?: boolean;
  onSubmit: () => void;
  onCancel: () => void;
  /** For more than fields. */
  wide?: boolean;
  /** The fields. */
  children: ReactNode;
}

export function AccountForm(props: AccountFormProps) {
  const { title, hint, request, submit, busyLabel, ready, danger, onSubmit, onCancel } = props;
  const { busy, error } = request;
  return (
    <form
      noValidate
      aria-label={title}
      className="p-4"
      onSubmit={(event) => {
        event.preventDefault();
        if (ready && !busy) onSubmit();
      }}
    >
      <h2 className="text-lead">{title}</h2>
      {hint && <p className="wrap-anywhere mt-1 text-second">{hint}</p>}
      <div className={classes("mt-3 flex flex-col gap-3", !props.wide && "max-w-90")}>
        {props.children}
      </div>
      {error && (
        <p role="alert" className="mt-3 text-danger">
          {error}
        </p>
      )}
      <div className="mt-4 flex flex-wrap gap-2">
        <PrimaryButton danger={danger} loading={busy} loadingLabel={busyLabel} disabled={!ready}>
          {submit}
        </PrimaryButton>
        <SecondaryButton disabled={busy} onClick={onCancel}>
          Cancel
        </SecondaryButton>
      </div>
    </form>
  );
}

interface OpeningLineProps {
  label: string;
  onOpen?: () => void;
  /** Under the line while the form is closed. */
  note?: ReactNode;
  /** The form. */
  children: (close: () => void) => ReactNode;
}

export function OpeningLine({ label, onOpen, note, children }: OpeningLineProps) {
  const [state, setState] = useState<"closed" | "open" | "closed again">("closed");
  if (state === "open") return children(() => setState("closed again"));
  return (
    <div>
      <button
        type="button"
        // Who works by keyboard goes on where the form was.
        // biome-ignore lint/a11y/noAutofocus: it had the focus before
        autoFocus={state === "closed again"}
        onClick={() => {
          setState("open");
          onOpen?.();
        }}
        className="flex h-12 w-full items-center justify-between px-4 text-left font-medium outline-offset-[-2px]! hover:bg-quiet"
      >
        {label}
        <ChevronRight size={12} className="text-second" />
      </button>
      {note && <p className="wrap-anywhere px-4 pb-3 text-second">{note}</p>}
    </div>
  );
}

interface CodeInputProps {
  placeholder: string;
  value: string;
  onChange: (code: string) => void;
  autoFocus?: boolean;
}

const LENGTH = 6;

/** For a code of the authenticator. */
export const CodeInput = ({ value, onChange, ...input }: CodeInputProps) => (
  <TextInput
    {...input}
    aria-label="Code from your authenticator"
    inputMode="numeric"
    autoComplete="one-time-code"
    spellCheck={false}
    value={value}
    // Cut here, not by the field: a pasted "123 456" would lose its last figure to the blank.
    onChange={({ target }) => onChange(target.value.replace(/\s/g, "").slice(0, LENGTH))}
    className="max-w-40"
  />
);

interface PasswordInputProps {
  /** Also its name, unless a label stands above it. */
  placeholder?: string;
  value: string;
  onChange: (password: string) => void;
  isNew?: boolean;
  autoFocus?: boolean;
}

export const PasswordInput = ({ isNew, onChange, ...input }: PasswordInputProps) => (
  <TextInput
    {...input}
    type="password"
    aria-label={input.placeholder}
    autoComplete={isNew ? "new-password" : "current-password"}
    onChange={({ target }) => onChange(target.value)}
  />
);
