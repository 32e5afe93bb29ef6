/** Shows nothing if the user cancels. */
import { toast } from "sonner";
import { cleanErrorMessage } from "../ui/error-text.ts";

export async function download(save: () => Promise<string | null>): Promise<void> {
  try {
    const path = await save();
    const file = path?.split(/[\\/]/).at(-1);
    if (file) toast(`Saved ${file}.`);
  } catch (failure) {
    toast.error(cleanErrorMessage(failure, "Download failed"));
  }
}
