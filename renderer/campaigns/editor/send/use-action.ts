/** Saves the campaign before an action, and loads it again after. */
import { useState } from "react";
import { toast } from "sonner";
import { cleanErrorMessage } from "../../../ui/error-text.ts";
import { useEditor } from "../use-editor.ts";

export function useAction() {
  const { saveNow, refresh } = useEditor();
  const [busy, setBusy] = useState<string | null>(null);

  /** `work` gets the version that the page shows. It returns the message to show at the end. */
  async function run(
    name: string,
    failed: string,
    work: (version: string) => Promise<string | undefined>,
  ) {
    setBusy(name);
    try {
      const message = await work(await saveNow());
      if (message) toast(message);
      await refresh().catch(() => toast.error("Could not load campaign."));
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, failed));
    }
    setBusy(null);
  }

  return { busy, run };
}
