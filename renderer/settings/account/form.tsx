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
  /** Set this if the form shows more than fields. */
  wide?: boolean;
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

interface ExpandableFormProps {
  label: string;
  onOpen?: () => void;
  /** Shown below the button while the form is closed. */
  note?: ReactNode;
  children: (close: () => void) => ReactNode;
}

/** A button that is replaced by its form when pressed. */
export function ExpandableForm({ label, onOpen, note, children }: ExpandableFormProps) {
  const [state, setState] = useState<"closed" | "open" | "closed again">("closed");
  if (state === "open") return children(() => setState("closed again"));
  return (
    <div>
      <button
        type="button"
        // Return the focus when the form closes, for keyboard users.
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

const CODE_LENGTH = 6;

export const CodeInput = ({ value, onChange, ...input }: CodeInputProps) => (
  <TextInput
    {...input}
    aria-label="Code from your authenticator"
    inputMode="numeric"
    autoComplete="one-time-code"
    spellCheck={false}
    value={value}
    // Not `maxLength`, because it counts spaces: a pasted "123 456" would lose its last digit.
    onChange={({ target }) => onChange(target.value.replace(/\s/g, "").slice(0, CODE_LENGTH))}
    className="max-w-40"
  />
);

interface PasswordInputProps {
  /** Also the accessible name, unless there is a label above the field. */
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
