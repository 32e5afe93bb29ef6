/** Copies the code that shows a form in the user's own website. */
import { toast } from "sonner";
import type { LeadFormRow } from "../../../domain/api/campaigns/forms.ts";
import { apiClient } from "../../api/client.ts";
import { copyEmbedCode } from "../../bookings/index.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";

/** Leaves room for the thanks and for messages about missing answers. */
const MIN_HEIGHT_PX = 620;
/** Narrow phones, without the margins of the website. A form needs the most height there. */
const PHONE_WIDTH_PX = 280;
/** The space around the form within the frame (`form.css`). */
const FRAME_PADDING_PX = 8;

export async function copyFormCode(form: LeadFormRow): Promise<void> {
  try {
    const height = await heightOnPhone(form);
    await copyEmbedCode(form.url, form.name, Math.max(height, MIN_HEIGHT_PX));
  } catch (failure) {
    toast.error(cleanErrorMessage(failure, "Could not copy. Try again, or copy the link instead."));
  }
}

/** Measures the form itself, because the other website can't make its frame higher later. */
async function heightOnPhone({
  id,
  title,
  intro,
  fields,
  submit_label,
  style,
}: LeadFormRow): Promise<number> {
  const draft = { title, intro, fields, submit_label, style };
  const { html } = await apiClient.forms.preview(id, draft);
  const frame = document.createElement("iframe");
  // The page can't run scripts.
  frame.setAttribute("sandbox", "allow-same-origin");
  frame.style.cssText = `position: fixed; left: -9999px; width: ${PHONE_WIDTH_PX}px`;
  frame.srcdoc = html;
  const loaded = new Promise((resolve) => frame.addEventListener("load", resolve));
  document.body.append(frame);
  try {
    await loaded;
    const page = frame.contentDocument;
    page?.documentElement.setAttribute("data-framed", "");
    return (page?.querySelector("main")?.offsetHeight ?? 0) + FRAME_PADDING_PX;
  } finally {
    frame.remove();
  }
}
