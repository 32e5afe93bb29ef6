/** Shows whether an opt-out note will be added to a text. */
import { X } from "lucide-react";
import { useState } from "react";
import { Link } from "react-router";
import { bridge } from "../../api/forward.ts";
import { IconButton } from "../../ui/button.tsx";
import { readLocalFlag, writeLocalFlag } from "../../ui/local-flags.ts";
import { useLoad } from "../../ui/use-load.ts";
import { optOutFooterOf } from "./opt-out-settings.ts";

const OPTOUT_HINT_DISMISSED_KEY = "hv_sms_optout_hint_dismissed_v1";

export function OptOutFooterIndicator() {
  const session = useLoad(() => bridge.auth.getActiveSession(), []);
  const [isDismissed, setDismissed] = useState(() => readLocalFlag(OPTOUT_HINT_DISMISSED_KEY));
  if (session.state !== "loaded") return null;
  const { enabled, mode, text } = optOutFooterOf(session.value?.user);
  if (enabled) {
    const to = mode === "every" ? "to every message" : "to your first message in a thread";
    return (
      <span
        title={`"${text}" will be appended ${to} per your Settings → SMS compliance.`}
        className="flex min-w-0 items-center gap-1 text-second text-small"
      >
        Auto-appending:
        <span className="truncate">"{text}"</span>
        <span className="shrink-0">
          · {mode === "every" ? "every message" : "first message only"}
        </span>
      </span>
    );
  }
  if (isDismissed) return null;
  return (
    <span className="flex min-w-0 items-center gap-1 text-muted text-small">
      <span className="truncate">Opt-out language is off.</span>
      <Link to="/settings/smsCompliance" className="truncate font-medium hover:underline">
        Recommended for new contacts
      </Link>
      <IconButton
        icon={X}
        size={22}
        label="Dismiss"
        onClick={() => {
          writeLocalFlag(OPTOUT_HINT_DISMISSED_KEY);
          setDismissed(true);
        }}
      />
    </span>
  );
}
