/** After a restart, tells the user which work was interrupted, such as an import. */
import { useEffect } from "react";
import { toast } from "sonner";
import { apiClient } from "../api/client.ts";

export function useCutOffWork(): void {
  useEffect(() => {
    const showWork = (interrupted: string[]) => {
      if (interrupted.length === 0) return;
      const forget = () => void apiClient.db.forgetCutOffWork().catch(() => {});
      toast.error(`Halvery ended while it was still ${interrupted.join(" and ")}.`, {
        description: "Begin it again to complete it. Nothing is added twice.",
        duration: Number.POSITIVE_INFINITY,
        action: { label: "OK", onClick: forget },
        onDismiss: forget,
      });
    };
    // If this fails, the next start tries again.
    apiClient.db.cutOffWork().then(showWork, () => {});
  }, []);
}
