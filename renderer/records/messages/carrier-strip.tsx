/**
 * Warns that US carriers may block texts from unregistered local numbers. Once dismissed, it stays hidden on this
 * computer.
 */
import { TriangleAlert, X } from "lucide-react";
import { useEffect, useState } from "react";
import { isUsLocalNumber } from "../../../domain/phone.ts";
import { apiClient } from "../../api/client.ts";
import { IconButton } from "../../ui/button.tsx";
import { usePhoneNumbers } from "./sms-status.ts";

const DISMISSED = "a2p_10dlc_banner_dismissed";
const RESET = "halvery:sms-warnings-reset";

export async function showWarningsAgain(): Promise<void> {
  await apiClient.settings.set(DISMISSED, "");
  window.dispatchEvent(new Event(RESET));
}

/** `hidden` is null until it is loaded. */
export function useWarningsHidden(): [hidden: boolean | null, hide: () => void] {
  const [isHidden, setHidden] = useState<boolean | null>(null);
  useEffect(() => {
    const read = () =>
      apiClient.settings.get(DISMISSED).then(
        (value) => setHidden(value === "1"),
        () => setHidden(false),
      );
    void read();
    window.addEventListener(RESET, read);
    return () => window.removeEventListener(RESET, read);
  }, []);
  function hide() {
    setHidden(true);
    apiClient.settings.set(DISMISSED, "1").catch(() => setHidden(false));
  }
  return [isHidden, hide];
}

/** `compact` is for dialogs. */
export function CarrierStrip({ compact }: { compact?: boolean }) {
  const numbers = usePhoneNumbers() ?? [];
  const sender = numbers.find(({ is_default }) => is_default) ?? numbers[0];
  const [isHidden, hide] = useWarningsHidden();
  if (!sender || isHidden !== false || !isUsLocalNumber(sender.phone_number)) return null;
  return (
    <div
      role="alert"
      className={`flex items-center gap-2 bg-warning/10 text-warning ${compact ? "rounded-md px-3 py-1" : "border-line border-b px-(--content-inset) py-1"}`}
    >
      <TriangleAlert size={14} className="shrink-0" />
      <p className="min-w-0 flex-1">
        <strong>A2P 10DLC recommended.</strong>
        {!compact &&
          " If you haven't completed A2P 10DLC registration, US carriers may filter or block your messages."}
      </p>
      <IconButton
        icon={X}
        size={28}
        label="Dismiss"
        title="Dismiss — Settings → Phone numbers has a Reset SMS warnings button if you want it back"
        onClick={hide}
      />
    </div>
  );
}
