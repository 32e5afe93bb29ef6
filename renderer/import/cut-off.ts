/** At the next start, tells what was cut off when the program ended, such as an import of many contacts. */
import { useEffect } from "react";
import { toast } from "sonner";
import { apiClient } from "../api/client.ts";

export function useCutOffWork(): void {
  useEffect(() => {
    apiClient.db.takeCutOffWork().then(
      (works) => {
        for (const what of works) {
          toast.error(`Halvery ended while it was still ${what}.`, {
            description: "Begin it again to complete it. Nothing is added twice.",
            duration: Number.POSITIVE_INFINITY,
            action: { label: "OK", onClick() {} },
          });
        }
      },
      // It stays noted, and is told another time.
      () => {},
    );
  }, []);
}
