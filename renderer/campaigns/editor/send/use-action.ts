/** What a button does with the campaign as it stands on the page: stored first, and read anew after. */
import { useState } from "react";
import { toast } from "sonner";
import { cleanErrorMessage } from "../../../ui/error-text.ts";
import { useEditor } from "../use-editor.ts";

export function useAction() {
  const { saved, refresh } = useEditor();
  const [busy, setBusy] = useState<string | null>(null);

  /** `work` gets the version that stands on the page, and answers what to tell once it is done. */
  async function run(
    name: string,
    failed: string,
    work: (version: string) => Promise<string | undefined>,
  ) {
    setBusy(name);
    try {
      const told = await work(await saved());
      if (told) toast(told);
      await refresh().catch(() => toast.error("Could not load campaign."));
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, failed));
    }
    setBusy(null);
  }

  return { busy, run };
}
