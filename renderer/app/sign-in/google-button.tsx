/** Sign-in with Google: it happens in the browser, while this waits for it and can call it off. */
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

/** What the sign-in screen can go on with: by password and code, or once the address is confirmed. */
const GOOGLE_REFUSAL_CODES = ["GOOGLE_NEEDS_CODE", "GOOGLE_UNCONFIRMED"];

interface GoogleSignInButtonProps {
  label?: string;
  onSignedIn: (user: AuthUser, created: boolean) => void;
  onRefused: (refusal: SignInPrefill) => void;
}

export function GoogleSignInButton(props: GoogleSignInButtonProps) {
  const { label = "Continue with Google", onSignedIn, onRefused } = props;
  const [waiting, setWaiting] = useState(false);
  const [whose, setWhose] = useState<string | null>(null);
  const [notice, setNotice] = useState<{ tone: "danger" | "neutral"; text: string } | null>(null);
  const pressed = useRef(false);
  const isGone = useLeaving(cancel);
  const hasGoogle = useRootStore((state) => state.hasGoogle);

  async function signIn(agreed?: string) {
    pressed.current = true;
    setNotice(null);
    setWhose(null);
    setWaiting(true);
    const reply = await bridge.auth.googleSignIn(agreed).catch((failure: unknown) => ({
      ok: false as const,
      code: "",
      message: cleanErrorMessage(failure, "Google sign-in failed."),
      email: null,
    }));
    if (isGone()) return;
    setWaiting(false);
    if (reply.ok) return onSignedIn(reply.user, reply.created);
    const { code, email = null, message } = reply;
    if (code === "GOOGLE_ABORTED") return;
    if (code === "GOOGLE_WHOSE") return setWhose(email);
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
        <Waiting />
      ) : whose ? (
        <Whose email={whose} onYes={() => signIn(whose)} onNo={() => setWhose(null)} />
      ) : (
        <button
          type="button"
          // After the wait it takes the focus back.
          ref={pressed.current ? takeFocus : null}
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

function Waiting() {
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

function Whose({ email, onYes, onNo }: { email: string; onYes: () => void; onNo: () => void }) {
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

/** Nobody waits for it any more, whatever comes of it. */
function cancel(): void {
  bridge.auth.googleCancel().catch(() => {});
}

/** Runs the function when the component goes away; the answer says whether it has gone. */
function useLeaving(leave: () => void): () => boolean {
  const gone = useRef(false);
  useEffect(() => {
    gone.current = false;
    return () => {
      gone.current = true;
      leave();
    };
  }, [leave]);
  return () => gone.current;
}
