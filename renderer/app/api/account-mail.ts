/** The two requests that work without a session. They go to the page's own address, which passes them on. */

type Path = "/resend-verification" | "/password/reset-request";

/** Whether the service took the request. */
export async function requestMail(path: Path, email: string): Promise<boolean> {
  try {
    const reply = await fetch(path, {
      method: "POST",
      headers: { "Content-Type": "application/json" },
      body: JSON.stringify({ email }),
    });
    return reply.ok;
  } catch {
    return false;
  }
}
