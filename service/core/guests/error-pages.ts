/**
 * Makes sure that guests never see JSON. Errors are shown as a page, unless a script of ours sent the request, and
 * links that are nearly right lead to the page that they mean.
 */
import type { Context, Hono } from "hono";
import type { RefusalBody } from "../../../domain/errors.ts";
import { messageCard, notFoundPage, showGuestPage } from "./frame.ts";

const GUEST_PATHS = /^\/(book|f|i|q|s|unsubscribe)(\/|$)/;
/** The part of an address that opens a page. What follows are its files and actions. */
const GUEST_PAGE = /^\/(book\/[^/]+|f|i|q|s|unsubscribe)\/[^/]+/;

export function showErrorPages(app: Hono): void {
  app.use(async (c, next) => {
    await next();
    const { res } = c;
    if (res.ok || !/json/.test(res.headers.get("content-type") ?? "") || !isForPerson(c)) return;
    const refusal = (await res.clone().json()) as Partial<RefusalBody>;
    // Errors of other libraries have no message.
    if (!refusal.message) return;
    const page = await pageFor(c, res.status, refusal as RefusalBody);
    // Otherwise the headers of the former reply would be kept.
    c.res = undefined;
    c.res = page;
  });
}

function pageFor(c: Context, status: number, { error, message: text }: RefusalBody) {
  const { pathname, search } = new URL(c.req.url);
  if (error !== "UNAUTHORIZED" && error !== "NOT_FOUND") {
    const title = "That didn't work";
    return showGuestPage({ title, status, mayBeFramed: true, body: messageCard(title, text) });
  }
  const [meant = pathname] = GUEST_PAGE.exec(pathname) ?? [];
  return c.req.method === "GET" && meant !== pathname ? c.redirect(meant + search) : notFoundPage();
}

/** Requests that sign in, or send or accept JSON, come from programs. */
function isForPerson({ req }: Context): boolean {
  const accepted = req.header("accept") ?? "";
  const isProgram = /json/.test(accepted + req.header("content-type"));
  if (req.header("authorization") || isProgram) return false;
  return accepted.includes("text/html") || GUEST_PATHS.test(req.path);
}
