/** The user signs in with Google in the browser, while this button waits. */
import { useEffect, useRef, useState } from "react";
import type { AuthUser } from "../../../bridge/contract/identity.ts";
import { bridge } from "../../api/forward.ts";
import { type SignInPrefill, useRootStore } from "../../stores/window.ts";
import { buttonClass, PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { takeFocus } from "../../ui/focus.ts";
import { FormNotice } from "../../ui/form.tsx";
import { TextLink } from "./auth-card.tsx";
import { GoogleMark } from "./google-mark.tsx";

/** After these refusals, the user continues on the sign-in screen, with a code or by confirming the address. */
const GOOGLE_REFUSAL_CODES = ["GOOGLE_NEEDS_CODE", "GOOGLE_UNCONFIRMED"];

interface GoogleSignInButtonProps {
  label?: string;
  onSignedIn: (user: AuthUser, created: boolean) => void;
  onRefused: (refusal: SignInPrefill) => void;
}

export function GoogleSignInButton(props: GoogleSignInButtonProps) {
  const { label = "Continue with Google", onSignedIn, onRefused } = props;
  const [waiting, setWaiting] = useState(false);
  const [emailToConfirm, setEmailToConfirm] = useState<string | null>(null);
  const [notice, setNotice] = useState<{ tone: "danger" | "neutral"; text: string } | null>(null);
  const wasPressed = useRef(false);
  const isUnmounted = useUnmount(cancel);
  const hasGoogle = useRootStore((state) => state.hasGoogle);

  async function signIn(confirmedEmail?: string) {
    wasPressed.current = true;
    setNotice(null);
    setEmailToConfirm(null);
    setWaiting(true);
    const reply = await bridge.auth.googleSignIn(confirmedEmail).catch((failure: unknown) => ({
      ok: false as const,
      code: "",
      message: cleanErrorMessage(failure, "Google sign-in failed."),
      email: null,
    }));
    if (isUnmounted()) return;
    setWaiting(false);
    if (reply.ok) return onSignedIn(reply.user, reply.created);
    const { code, email = null, message } = reply;
    if (code === "GOOGLE_ABORTED") return;
    if (code === "GOOGLE_WHOSE") return setEmailToConfirm(email);
    if (GOOGLE_REFUSAL_CODES.includes(code)) return onRefused({ code, email, message });
    const tone = code === "GOOGLE_PENDING" ? "neutral" : "danger";
    setNotice({
      tone,
      text: cleanErrorMessage(reply, "Google sign-in did not finish. Try again."),
    });
  }

  if (!hasGoogle) return null;
  return (
    <>
      {waiting ? (
        <WaitingForGoogle />
      ) : emailToConfirm ? (
        <ConfirmAccount
          email={emailToConfirm}
          onYes={() => signIn(emailToConfirm)}
          onNo={() => setEmailToConfirm(null)}
        />
      ) : (
        <button
          type="button"
          // Returns the focus after waiting for Google.
          ref={wasPressed.current ? takeFocus : null}
          onClick={() => signIn()}
          className={`${buttonClass("default", "lg")} w-full`}
        >
          <GoogleMark />
          {label}
        </button>
      )}
      {notice && (
        <div className="mt-3">
          <FormNotice tone={notice.tone}>{notice.text}</FormNotice>
        </div>
      )}
      <div className="mt-4 mb-3 flex items-center gap-3 text-muted text-small leading-5">
        <span className="h-px flex-1 bg-line" />
        or
        <span className="h-px flex-1 bg-line" />
      </div>
    </>
  );
}

function WaitingForGoogle() {
  const reopen = () => void bridge.auth.googleReopen().catch(() => {});
  return (
    <div
      role="status"
      ref={takeFocus}
      tabIndex={-1}
      className="rounded-md border border-edge bg-quiet px-4 py-3 text-center outline-none"
    >
      <p className="font-semibold">Waiting for Google…</p>
      <p className="text-balance text-second">
        Finish signing in in your browser, then come back here.
      </p>
      <p className="mt-2 flex justify-center gap-5">
        <TextLink onClick={reopen}>Open the page again</TextLink>
        <TextLink onClick={cancel}>Cancel</TextLink>
      </p>
    </div>
  );
}

function ConfirmAccount({
  email,
  onYes,
  onNo,
}: {
  email: string;
  onYes: () => void;
  onNo: () => void;
}) {
  return (
    <div className="rounded-md border border-edge bg-quiet px-4 py-3 text-center">
      <p className="wrap-anywhere">
        <strong className="font-semibold">{email}</strong> has signed in with Google. Is this you?
      </p>
      <div className="mt-3 flex justify-center gap-2">
        <PrimaryButton type="button" ref={takeFocus} onClick={onYes}>
          Yes, go on
        </PrimaryButton>
        <SecondaryButton onClick={onNo}>No</SecondaryButton>
      </div>
    </div>
  );
}

/** Ignores errors, because nobody waits for the result any more. */
function cancel(): void {
  bridge.auth.googleCancel().catch(() => {});
}

/** Runs the function when the component unmounts. Returns a function that tells whether this has happened. */
function useUnmount(onUnmount: () => void): () => boolean {
  const isUnmounted = useRef(false);
  useEffect(() => {
    isUnmounted.current = false;
    return () => {
      isUnmounted.current = true;
      onUnmount();
    };
  }, [onUnmount]);
  return () => isUnmounted.current;
}
