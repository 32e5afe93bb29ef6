/** For actions that can't be undone. The user has to type a word and the password. */
import { TriangleAlert } from "lucide-react";
import { type ReactNode, useId, useState } from "react";
import type { PasswordConfirmation } from "../../../bridge/contract/data.ts";
import type { IpcResult } from "../../../bridge/result.ts";
import { routeApiFailure } from "../../api/watch.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FormField } from "../../ui/form.tsx";
import { TextInput } from "../../ui/input.tsx";
import { Modal } from "../../ui/modal.tsx";
import { ReauthFields, useMfaStatus } from "./reauth.tsx";

interface DangerDialogProps<Reply extends object> {
  title: string;
  /** The title for screen readers. */
  name: string;
  /** The word that the user has to type. */
  word: string;
  button: string;
  busyLabel: string;
  /** Shows the password first, and always a field for the code, without checking whether it is needed. */
  proofFirst?: boolean;
  /** Returns null after an error that it has already shown. */
  run: (proof: PasswordConfirmation) => Promise<IpcResult<Reply> | null>;
  /** The message for errors without a text. */
  failed: string;
  onDone: (reply: Reply) => void;
  onClose: () => void;
  children: ReactNode;
}

export function DangerDialog<Reply extends object>(props: DangerDialogProps<Reply>) {
  const { title, name, word, button, busyLabel, proofFirst = false, onClose, children } = props;
  const [typed, setTyped] = useState("");
  const [password, setPassword] = useState("");
  const [code, setCode] = useState("");
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const [isCodeRequired, setCodeRequired] = useState(false);
  const mfa = useMfaStatus(!proofFirst);
  const form = useId();
  const isReady = typed === word && password !== "";

  async function act() {
    setBusy(true);
    setError(null);
    try {
      const reply = await props.run({ password, ...(code.trim() && { code }) });
      if (reply?.ok) return props.onDone(reply);
      if (reply) {
        routeApiFailure(reply);
        setError(cleanErrorMessage(reply, props.failed));
        if (reply.code === "MFA_REQUIRED") setCodeRequired(true);
      }
    } catch (failure) {
      setError(cleanErrorMessage(failure, props.failed));
    }
    setBusy(false);
  }

  const wordField = (
    <FormField
      label={
        <>
          Type <span className="font-mono font-semibold text-ink">{word}</span> to confirm
          {!proofFirst && ":"}
        </>
      }
    >
      <TextInput
        placeholder={word}
        autoComplete="off"
        autoCapitalize="off"
        spellCheck={false}
        disabled={busy}
        value={typed}
        onChange={({ target }) => setTyped(target.value)}
        className="font-mono"
      />
    </FormField>
  );
  return (
    <Modal
      open
      onClose={onClose}
      dismissable={!busy}
      dismissOnClickOutside
      icon={TriangleAlert}
      tone="danger"
      title={<span className="text-danger">{title}</span>}
      name={name}
      footer={
        <>
          <SecondaryButton disabled={busy} onClick={onClose}>
            Cancel
          </SecondaryButton>
          <PrimaryButton
            danger
            form={form}
            disabled={!isReady}
            loading={busy}
            loadingLabel={busyLabel}
          >
            {button}
          </PrimaryButton>
        </>
      }
    >
      <div className="flex flex-col gap-2 text-second">{children}</div>
      <form
        id={form}
        noValidate
        className="mt-4 flex flex-col gap-3"
        onSubmit={(event) => {
          event.preventDefault();
          if (isReady && !busy) void act();
        }}
      >
        {!proofFirst && wordField}
        <ReauthFields
          passwordLabel={proofFirst ? "Your password" : undefined}
          password={password}
          onPassword={setPassword}
          code={code}
          onCode={setCode}
          mfa={proofFirst ? null : isCodeRequired || mfa}
          disabled={busy}
          error={error}
        />
        {proofFirst && wordField}
      </form>
    </Modal>
  );
}
