/**
 * For pages from which something is connected in the browser. When the user comes back they are asked whether what has
 * arrived is theirs, and the page looks again.
 */
import { useEffect, useRef } from "react";
import { toast } from "sonner";
import type { Arrival } from "../../domain/api/identity.ts";
import { bridge } from "../api/forward.ts";
import { confirm } from "../ui/confirm.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";

export function useArrivals(onConnected: () => void): void {
  const latest = useRef(onConnected);
  latest.current = onConnected;
  useEffect(() => {
    const look = () => void settleArrivals().then((isAny) => isAny && latest.current());
    // They may have looked at another page first.
    look();
    window.addEventListener("focus", look);
    return () => window.removeEventListener("focus", look);
  }, []);
}

let settling: Promise<boolean> | undefined;

/** Several cards of a page ask for the same. Answers whether something was connected. */
function settleArrivals(): Promise<boolean> {
  settling ??= settle()
    // The page itself tells what can't be reached.
    .catch(() => false)
    .finally(() => {
      settling = undefined;
    });
  return settling;
}

async function settle(): Promise<boolean> {
  const reply = await bridge.auth.arrivals();
  let isAny = false;
  for (const arrival of reply.ok ? reply.arrivals : []) {
    if (await settleOne(arrival)) isAny = true;
  }
  return isAny;
}

async function settleOne({ id, what, whose }: Arrival): Promise<boolean> {
  const isOwn = await confirm({
    title: `${what}?`,
    body: `It belongs to ${whose}. Say yes only if that is you: somebody else at this computer could have signed in instead.`,
    confirmLabel: "Yes, connect",
    cancelLabel: "No",
    danger: false,
  });
  const reply = await (isOwn ? bridge.auth.acceptArrival(id) : bridge.auth.refuseArrival(id));
  if (!reply.ok) toast.error(cleanErrorMessage(reply));
  return isOwn && reply.ok;
}
