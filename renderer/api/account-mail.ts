/**
 * Requests emails that are needed before signing in. The window's own server passes these requests on to the service.
 */
import type { MailReply } from "../../domain/api/identity.ts";

type Path = "/resend-verification" | "/password/reset-request";

interface Outcome {
  /** True if the service accepted the request. */
  ok: boolean;
  /** Says where to find the link if no mail server is set up. */
  message?: string;
  /** There is no link, because this program can set the new password itself. */
  isHere?: boolean;
}

/** Returns null if the service can't be reached. */
export async function requestMail(path: Path, email: string): Promise<Outcome | null> {
  try {
    const reply = await fetch(path, {
      method: "POST",
      headers: { "Content-Type": "application/json" },
      body: JSON.stringify({ email }),
    });
    // The window's server returns 502 if it couldn't reach the service.
    if (reply.status === 502) return null;
    const { message, isHere }: Partial<MailReply> = await reply.json().catch(() => ({}));
    return { ok: reply.ok, message, isHere };
  } catch {
    return null;
  }
}
