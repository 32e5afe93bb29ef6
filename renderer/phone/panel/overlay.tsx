/** Shows the phone above every page. */
import { useEffect } from "react";
import { bridge } from "../../api/forward.ts";
import { usePhoneStore } from "../../stores/phone.ts";
import { onDemand } from "../../ui/on-demand.ts";
import { keepPhoneReady } from "../softphone/device.ts";
import { partyName } from "./party.tsx";

const Dialer = onDemand(async () => (await import("./dialer.tsx")).Dialer);
const CallPanel = onDemand(async () => (await import("./call-panel.tsx")).CallPanel);
const HeldPanel = onDemand(async () => (await import("./held.tsx")).HeldPanel);
const IncomingCall = onDemand(async () => (await import("./incoming.tsx")).IncomingCall);

export function PhoneOverlay() {
  const { activeCall, held, dialerOpen } = usePhoneStore();
  useEffect(startWhenIdle, []);

  const call = activeCall ?? held[0];
  const name = call ? partyName(call) : null;
  // Lets the program warn the user, because closing the window or quitting would end the call.
  useEffect(() => void bridge.notify.inCall(name).catch(() => {}), [name]);

  if (activeCall?.state === "incoming") return <IncomingCall call={activeCall} />;
  if (activeCall) return <CallPanel call={activeCall} />;
  if (dialerOpen) return <Dialer />;
  return held.length > 0 && <HeldPanel />;
}

/** Waits until the window is idle, so that the first page loads faster. */
function startWhenIdle(): () => void {
  let stop: (() => void) | undefined;
  const start = requestIdleCallback(
    () => {
      stop = keepPhoneReady();
    },
    { timeout: 3_000 },
  );
  return () => {
    cancelIdleCallback(start);
    stop?.();
  };
}
