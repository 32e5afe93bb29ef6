/** Tells what was cut off when the program ended, such as an import of many contacts, until its user has seen it. */
import { useEffect } from "react";
import { toast } from "sonner";
import { apiClient } from "../api/client.ts";

export function useCutOffWork(): void {
  useEffect(() => {
    const tell = (works: string[]) => {
      if (works.length === 0) return;
      const forget = () => void apiClient.db.forgetCutOffWork().catch(() => {});
      toast.error(`Halvery ended while it was still ${works.join(" and ")}.`, {
        description: "Begin it again to complete it. Nothing is added twice.",
        duration: Number.POSITIVE_INFINITY,
        action: { label: "OK", onClick: forget },
        onDismiss: forget,
      });
    };
    // What can't be read now is told another time.
    apiClient.db.cutOffWork().then(tell, () => {});
  }, []);
}
