/**
 * For pages where the user connects an outside account in the browser. When they come back, asks whether the new
 * connection is theirs, and reloads the page.
 */
import { useEffect, useRef } from "react";
import { toast } from "sonner";
import type { PendingConnection } from "../../domain/api/identity.ts";
import { bridge } from "../api/forward.ts";
import { confirm } from "../ui/confirm.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";

export function useConfirmConnections(onConnected: () => void): void {
  const latest = useRef(onConnected);
  latest.current = onConnected;
  useEffect(() => {
    const check = () => void confirmShared().then((isAny) => isAny && latest.current());
    // The user may have opened another page first.
    check();
    window.addEventListener("focus", check);
    return () => window.removeEventListener("focus", check);
  }, []);
}

let confirming: Promise<boolean> | undefined;

/** Shared, because several cards of a page ask at the same time. Returns whether something was connected. */
function confirmShared(): Promise<boolean> {
  confirming ??= confirmAll()
    // The page shows connection errors itself.
    .catch(() => false)
    .finally(() => {
      confirming = undefined;
    });
  return confirming;
}

async function confirmAll(): Promise<boolean> {
  const reply = await bridge.auth.arrivals();
  let isAny = false;
  for (const arrival of reply.ok ? reply.arrivals : []) {
    if (await confirmConnection(arrival)) isAny = true;
  }
  return isAny;
}

async function confirmConnection({ id, what, whose }: PendingConnection): Promise<boolean> {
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
