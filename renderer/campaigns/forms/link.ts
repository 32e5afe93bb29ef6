import { toast } from "sonner";
import { copyToClipboard } from "../../ui/clipboard.ts";

export async function copyFormLink(url: string): Promise<void> {
  if (await copyToClipboard(url)) toast.success("Link copied");
  else toast.error("Could not copy. Select the link and copy it by hand.");
}
