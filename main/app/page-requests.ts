/** Two requests that the page sends by itself, before anybody has signed in: they go on to the account service. */
import { bytesOf, READING_PATIENCE, requestService } from "../account/request.ts";

const PASSED_ON = ["/resend-verification", "/password/reset-request"];

export async function passOn(request: Request): Promise<Response | null> {
  const { pathname } = new URL(request.url);
  if (request.method !== "POST" || !PASSED_ON.includes(pathname)) return null;
  try {
    const reply = await requestService(pathname, {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: await request.text(),
      patience: READING_PATIENCE,
    });
    return new Response(bytesOf(reply) as Uint8Array<ArrayBuffer>, {
      status: reply.status,
      headers: { "content-type": reply.contentType ?? "application/json" },
    });
  } catch {
    return new Response("The account service can't be reached.", { status: 502 });
  }
}
