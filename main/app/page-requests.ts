/**
 * Forwards the page's requests that need no sign-in: images in documents and emails, sounds, and two requests before
 * signing in.
 */
import { bytesOf, requestService } from "../account/request.ts";
import { READ_TIMEOUT_MS } from "../account/silence.ts";

const FORWARDED_POSTS = ["/resend-verification", "/password/reset-request"];
const PUBLIC_FILE = /^\/(images|sounds|voicemail-greeting)\//;

export async function forwardPageRequest(request: Request): Promise<Response | null> {
  const { pathname } = new URL(request.url);
  const isPublicFile = request.method === "GET" && PUBLIC_FILE.test(pathname);
  if (!isPublicFile && (request.method !== "POST" || !FORWARDED_POSTS.includes(pathname)))
    return null;
  const options = { headers: { "content-type": "application/json" }, timeoutMs: READ_TIMEOUT_MS };
  try {
    const reply = await requestService(pathname, {
      method: request.method,
      ...(!isPublicFile && { ...options, body: await request.text() }),
    });
    return new Response(bytesOf(reply), {
      status: reply.status,
      headers: { "content-type": reply.contentType ?? "application/json" },
    });
  } catch {
    return new Response("The account service can't be reached.", { status: 502 });
  }
}
