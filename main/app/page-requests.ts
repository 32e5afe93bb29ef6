/**
 * What the page asks of its own address and the account service answers: two requests from before anybody has signed in,
 * and what needs no sign-in: the images that documents and mails show, and the greetings and messages of the phone.
 */
import { bytesOf, READING_PATIENCE, requestService } from "../account/request.ts";

const PASSED_ON = ["/resend-verification", "/password/reset-request"];
const OPEN = /^\/(images|sounds|voicemail-greeting)\//;

export async function passOn(request: Request): Promise<Response | null> {
  const { pathname } = new URL(request.url);
  const isOpen = request.method === "GET" && OPEN.test(pathname);
  if (!isOpen && (request.method !== "POST" || !PASSED_ON.includes(pathname))) return null;
  const sent = { headers: { "content-type": "application/json" }, patience: READING_PATIENCE };
  try {
    const reply = await requestService(pathname, {
      method: request.method,
      ...(!isOpen && { ...sent, body: await request.text() }),
    });
    return new Response(bytesOf(reply), {
      status: reply.status,
      headers: { "content-type": reply.contentType ?? "application/json" },
    });
  } catch {
    return new Response("The account service can't be reached.", { status: 502 });
  }
}
