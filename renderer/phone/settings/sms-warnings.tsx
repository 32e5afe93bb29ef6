/** Lets the user see dismissed warnings about text messages again. */
import { useState } from "react";
import { toast } from "sonner";
import { showWarningsAgain, useWarningsHidden } from "../../records/messages/carrier-strip.tsx";
import { Button } from "../../ui/button.tsx";

export function SmsWarnings() {
  const [isHidden] = useWarningsHidden();
  const [isResetting, setResetting] = useState(false);
  async function reset() {
    setResetting(true);
    try {
      await showWarningsAgain();
      toast("SMS warnings reset — banners will reappear where they apply.");
    } catch {
      toast.error("Failed to reset SMS warnings.");
    }
    setResetting(false);
  }
  return (
    <div className="mt-4 flex flex-wrap items-center gap-3">
      <Button disabled={!isHidden || isResetting} onClick={reset}>
        {isResetting ? "Resetting…" : "Reset SMS warnings"}
      </Button>
      <span className="text-muted text-small">
        {isHidden
          ? "Re-shows banners you previously dismissed (e.g. the A2P 10DLC advisory). Useful if you want to revisit a warning after registering."
          : "No SMS warnings are currently hidden. This button activates after you dismiss the A2P 10DLC banner from any SMS screen."}
      </span>
    </div>
  );
}
