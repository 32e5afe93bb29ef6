/** Shown on pages whose feature isn't set up yet. */
import { ArrowRight, X } from "lucide-react";
import { useState } from "react";
import { Link } from "react-router";
import type { SetupCapabilities } from "../../../domain/api/onboarding.ts";
import { NO_NUMBER_TAKES_CALLS } from "../../../domain/setup.ts";
import { apiClient } from "../../api/client.ts";
import { buttonClass, IconButton } from "../../ui/button.tsx";
import { articleAbout, HelpLink } from "../../ui/help.tsx";
import { readLocalFlag, writeLocalFlag } from "../../ui/local-flags.ts";
import { useLoad } from "../../ui/use-load.ts";

type SetupNeed = keyof SetupCapabilities;

interface NoticeCopy {
  title: string;
  body: string;
  href: string;
  cta: string;
}

const SETUP_NOTICE_COPY: Record<SetupNeed, NoticeCopy> = {
  sms: {
    title: "Connect a number to send texts",
    body: "Halvery sends through your own Twilio account, so there is no markup on messages. Takes a couple of minutes.",
    href: "/settings/twilio",
    cta: "Set up texting",
  },
  calls: {
    title: NO_NUMBER_TAKES_CALLS,
    body: "Then callers ring in Halvery, or leave a voicemail.",
    href: "/settings/twilio",
    cta: "Open Phone numbers",
  },
  email: {
    title: "Connect your email to send from here",
    body: "Use your own mailbox or a Resend key. Mail goes out from your address, not ours.",
    href: "/settings/emailIntegration",
    cta: "Set up email",
  },
  invoicing: {
    title: "Add your business details first",
    body: "Invoices need a business name and address before they can be issued. You only do this once.",
    href: "/settings/business",
    cta: "Add business details",
  },
  calendar: {
    title: "Connect a calendar for booking links",
    body: "Booking links check your real availability, so they need a connected calendar.",
    href: "/settings/googleCalendar",
    cta: "Connect calendar",
  },
};

/** Null while loading. After an error, all features count as set up, so that no notice is shown by mistake. */
export function useSetupCapabilities(): SetupCapabilities | null {
  const checklist = useLoad(() => apiClient.dashboard.setupChecklist(), []);
  if (checklist.state === "failed") {
    return { sms: true, email: true, invoicing: true, calendar: true };
  }
  return checklist.state === "loaded" ? (checklist.value.capabilities ?? null) : null;
}

interface SetupNoticeProps {
  need: SetupNeed;
  /** Shows one line instead of a card. */
  compact?: boolean;
  copy?: Partial<NoticeCopy>;
  onDismiss?: () => void;
}

export function SetupNotice({ need, compact, copy, onDismiss }: SetupNoticeProps) {
  const { title, body, href, cta } = { ...SETUP_NOTICE_COPY[need], ...copy };
  if (compact) {
    return (
      <div className="flex min-h-7 items-center gap-3">
        <p className="min-w-0 flex-1">
          {title}{" "}
          <Link to={href} className="ml-1 whitespace-nowrap font-medium hover:underline">
            {cta} →
          </Link>
        </p>
        {onDismiss && <IconButton icon={X} size={28} label="Dismiss" onClick={onDismiss} />}
      </div>
    );
  }
  const article = articleAbout(href);
  return (
    <section className="flex flex-col items-start rounded-lg border border-line bg-sheet p-4">
      <h2 className="text-lead">{title}</h2>
      <p className="mt-1 text-second">{body}</p>
      <div className="mt-4 flex flex-wrap items-center gap-4">
        <Link to={href} className={buttonClass("accent")}>
          {cta}
          <ArrowRight size={14} />
        </Link>
        {article && <HelpLink article={article}>How it works</HelpLink>}
      </div>
    </section>
  );
}

interface SetupBarProps {
  needs: readonly SetupNeed[];
  /** Lets the user dismiss the bar, for good on this computer. */
  dismissKey?: string;
  copy?: Partial<Record<SetupNeed, Partial<NoticeCopy>>>;
}

/** A bar at the top of a page, with a line for each missing feature. */
export function SetupBar({ needs, dismissKey, copy = {} }: SetupBarProps) {
  const capabilities = useSetupCapabilities();
  const flag = dismissKey && `hv_setupbar_dismissed_${dismissKey}`;
  const [dismissed, setDismissed] = useState(() => Boolean(flag) && readLocalFlag(`${flag}`));
  if (!capabilities || dismissed) return null;
  const missing = needs.filter((need) => capabilities[need] === false);
  if (missing.length === 0) return null;
  const dismiss = flag
    ? () => {
        writeLocalFlag(flag);
        setDismissed(true);
      }
    : undefined;
  return (
    <div className="shrink-0 border-line border-b bg-quiet px-(--content-inset) py-1.5">
      {missing.map((need) => (
        <SetupNotice key={need} need={need} compact copy={copy[need]} onDismiss={dismiss} />
      ))}
    </div>
  );
}
