/** Asks the user to confirm their email address. Until then, the service doesn't send anything for them. */
import { X } from "lucide-react";
import { useEffect, useState } from "react";
import { toast } from "sonner";
import { requestMail } from "../../api/account-mail.ts";
import { bridge } from "../../api/forward.ts";
import { VERIFY_TO_SEND_EVENT } from "../../api/watch.ts";
import { useAppStore } from "../../stores/app.ts";
import { IconButton } from "../../ui/button.tsx";
import { Banner } from "./banner.tsx";

const DISMISSED_KEY = "hv.verifyNotice.dismissed";

export function NoticeBanner() {
  const { userEmail, userId, emailVerified } = useAppStore();
  const unconfirmed = userId !== "" && !emailVerified;
  const [dismissed, setDismissed] = useState(() => sessionStorage.getItem(DISMISSED_KEY) === "1");
  const [sending, setSending] = useState(false);

  const resend = async () => {
    setSending(true);
    await resendLink(userEmail);
    setSending(false);
  };
  const dismiss = () => {
    sessionStorage.setItem(DISMISSED_KEY, "1");
    setDismissed(true);
  };

  useEffect(() => {
    if (!unconfirmed) return;
    const showAgain = () => {
      sessionStorage.removeItem(DISMISSED_KEY);
      setDismissed(false);
      toast.error("Confirm your email to send.", {
        id: "verify-to-send",
        duration: 8000,
        description: userEmail && `We sent a link to ${userEmail}.`,
        action: { label: "Resend link", onClick: () => void resendLink(userEmail) },
      });
    };
    const checkConfirmed = skipWhileRunning(async () => {
      const session = await bridge.auth.getActiveSession();
      if (session?.user.id !== userId || session.user.email_verified !== 1) return;
      useAppStore.setState({ emailVerified: true });
      toast.success("Email confirmed. You can send now.");
    });
    window.addEventListener(VERIFY_TO_SEND_EVENT, showAgain);
    window.addEventListener("focus", checkConfirmed);
    return () => {
      window.removeEventListener(VERIFY_TO_SEND_EVENT, showAgain);
      window.removeEventListener("focus", checkConfirmed);
    };
  }, [unconfirmed, userEmail, userId]);

  if (!unconfirmed || dismissed) return null;
  return (
    <Banner look="warning">
      <p className="min-w-0 flex-1">
        <strong className="font-semibold">Confirm your email to send.</strong> We sent a link to{" "}
        {userEmail}.{" "}
        <button
          type="button"
          disabled={sending}
          onClick={resend}
          className="font-medium underline disabled:opacity-40"
        >
          {sending ? "Sending…" : "Resend link"}
        </button>
      </p>
      <IconButton icon={X} size={28} label="Dismiss" onClick={dismiss} />
    </Banner>
  );
}

async function resendLink(email: string): Promise<void> {
  if (!email) return;
  const outcome = await requestMail("/resend-verification", email);
  if (outcome?.ok) {
    toast.success(outcome.message ?? `Link sent to ${email}. Check your inbox and spam folder.`);
  } else {
    toast.error("Could not send the link. Try again in a minute.");
  }
}

/** Returns a function that runs `work`, unless it is still running. Ignores errors. */
function skipWhileRunning(work: () => Promise<void>): () => Promise<void> {
  let isRunning = false;
  return async () => {
    if (isRunning) return;
    isRunning = true;
    await work().catch(() => {});
    isRunning = false;
  };
}
