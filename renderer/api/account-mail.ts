/** The two requests that work without a session. They go to the page's own address, which passes them on. */
import type { MailReply } from "../../domain/api/identity.ts";

type Path = "/resend-verification" | "/password/reset-request";

interface Outcome {
  /** Whether the service took the request. */
  ok: boolean;
  /** Where to find the link, when no mail server sends it. */
  message?: string;
  /** There is none: the program sets the password by itself. */
  isHere?: boolean;
}

/** Null when the service can't be reached. */
export async function requestMail(path: Path, email: string): Promise<Outcome | null> {
  try {
    const reply = await fetch(path, {
      method: "POST",
      headers: { "Content-Type": "application/json" },
      body: JSON.stringify({ email }),
    });
    // So the program answers when it could not pass the request on.
    if (reply.status === 502) return null;
    const { message, isHere }: Partial<MailReply> = await reply.json().catch(() => ({}));
    return { ok: reply.ok, message, isHere };
  } catch {
    return null;
  }
}
