/** Texts that explain an opt-out. */
import type { ConsentChannel } from "../../../domain/api/contacts.ts";

const MANAGE_HINT = "Manage under Settings → SMS compliance.";

export function optOutExplanation(channels: readonly ConsentChannel[]): string {
  const [texts, email] = [channels.includes("sms"), channels.includes("email")];
  if (texts && email) return `Texts and campaign email to this contact are blocked. ${MANAGE_HINT}`;
  if (texts) {
    return `They replied STOP, or were added to the do-not-text list. Every text to them is blocked — by you and by campaigns. ${MANAGE_HINT}`;
  }
  if (email) {
    return "They unsubscribed from campaign email. Campaigns skip them; one-to-one email still works.";
  }
  return "Opted out.";
}

export function optOutBadgeLabel(channels: readonly ConsentChannel[]): string | null {
  if (channels.length === 0) return null;
  const [texts, email] = [channels.includes("sms"), channels.includes("email")];
  if (texts && email) return "Opted out · texts & email";
  if (texts) return "Opted out of texts";
  return email ? "Unsubscribed from email" : "Opted out";
}
