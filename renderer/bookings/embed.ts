/** Copies the code that shows a public page in the user's own website. */
import { toast } from "sonner";
import type { MeetingType } from "../../domain/api/calendar.ts";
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

const MIN_HEIGHT_PX = 760;
const LINE_LENGTH = 40;
const LINE_PX = 20;
const ANSWER_PX = 78;
const LONG_ANSWER_PX = 116;
/** Everything besides the description and the shop's own questions. */
const OTHER_PX = 590;

/** Estimates the height on a phone, where the page is highest, so that its button is visible. */
export function heightOfBookingPage({ description, intake_questions }: MeetingType): number {
  let height = OTHER_PX;
  for (const line of description?.split("\n") ?? []) {
    height += Math.ceil(line.length / LINE_LENGTH) * LINE_PX;
  }
  for (const { type } of intake_questions) {
    height += type === "longtext" ? LONG_ANSWER_PX : ANSWER_PX;
  }
  return Math.max(MIN_HEIGHT_PX, height);
}
