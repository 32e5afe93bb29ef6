/** Copies the code that shows a public page in the user's own website. */
import { toast } from "sonner";
import { copyToClipboard } from "../ui/clipboard.ts";

export async function copyEmbedCode(link: string, title: string, height: number): Promise<void> {
  if (await copyToClipboard(embedCode(link, title, height))) {
    toast.success("Embed code copied. Paste it into your site where it should appear.");
  } else toast.error("Could not copy. Try again, or copy the link instead.");
}

function embedCode(link: string, title: string, height: number): string {
  const src = link.replaceAll('"', "%22");
  const name = title.replaceAll("&", "&amp;").replaceAll('"', "&quot;");
  const style = `width:100%;min-height:${Math.round(height)}px;border:0;`;
  return `<iframe src="${src}" title="${name}" loading="lazy" style="${style}"></iframe>`;
}
