/** Offers a restart if the user has started Halvery again in a newer version or for another service. */
import { RefreshCw, X } from "lucide-react";
import { useEffect, useState } from "react";
import type { RestartReason } from "../../../bridge/contract/desktop.ts";
import { bridge } from "../../api/forward.ts";
import { Button, IconButton } from "../../ui/button.tsx";
import { Banner } from "./banner.tsx";

const TEXTS: Record<RestartReason, string> = {
  version: "A newer version of Halvery is ready.",
  service: "Halvery was started for another account service.",
};

export function RestartBanner() {
  const [reason, setReason] = useState<RestartReason | null>(null);

  useEffect(() => {
    // Starting Halvery again focuses this window.
    const check = () => void bridge.restart.reason().then(setReason, () => {});
    window.addEventListener("focus", check);
    return () => window.removeEventListener("focus", check);
  }, []);

  if (!reason) return null;
  return (
    <Banner look="news">
      <RefreshCw size={16} className="text-second" />
      <strong className="min-w-0 flex-1 font-semibold">{TEXTS[reason]}</strong>
      <Button size="sm" onClick={() => void bridge.restart.begin()}>
        Start it
      </Button>
      <IconButton icon={X} size={28} label="Not now" onClick={() => setReason(null)} />
    </Banner>
  );
}
