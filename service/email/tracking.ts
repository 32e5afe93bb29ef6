/**
 * Counts when recipients open an email or click its links. Both need a public address of the service. Without one,
 * emails aren't tracked.
 */
import type { Hono } from "hono";
import { notFoundPage } from "../core/guests/frame.ts";
import { accountById } from "../core/guests/private-links.ts";
import { publicAddress } from "../core/http/public-address.ts";
import type { Service } from "../core/service.ts";
import type { Account } from "../core/store/account.ts";
import { waitUntilFree } from "../core/store/wait-until-free.ts";
import { isSuspended } from "../sending/suspended.ts";

const PIXEL = Buffer.from("R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7", "base64");
/**
 * Leaves out links whose text is their own address. If they led elsewhere, email programs would warn the recipient of a
 * fraud.
 */
const LINK = /(<a\b[^<>]*?\shref\s*=\s*)"(https?:\/\/([^"<>\s]+))"(?![^<>]*>(?:https?:\/\/)?\3<)/gi;

export const canTrack = (service: Service) => publicAddress(service) !== null;

/** Adds a picture that is loaded from the service, and makes links lead through the service. */
export function withTracking(
  service: Service,
  account: string,
  message: string,
  html: string,
): string {
  const address = (kind: string, target = "") => {
    const mark = service.secrets.hash(JSON.stringify(["email", kind, account, message, target]));
    const base = `${service.publicUrl}/email/${kind}/${account}/${message}/${mark}`;
    return target ? `${base}?to=${encodeURIComponent(target)}` : base;
  };
  const linked = html.replace(LINK, (_, start, target) => {
    return `${start}"${address("click", target.replaceAll("&amp;", "&"))}"`;
  });
  const end = /<\/body\s*>/i.exec(linked)?.index ?? linked.length;
  const picture = `<img src="${address("open")}" width="1" height="1" alt="">`;
  return linked.slice(0, end) + picture + linked.slice(end);
}

export function serveTracking(app: Hono, service: Service): void {
  const isSigned = (kind: string, [account, message, mark]: string[], target = "") =>
    mark === service.secrets.hash(JSON.stringify(["email", kind, account, message, target]));
  /** Counts in the background, so that the recipient doesn't wait. */
  const countInBackground = async (kind: "open" | "click", accountId: string, message: string) => {
    try {
      const account = service.account(accountId);
      await waitUntilFree(account);
      count(account, kind, message);
    } catch (error) {
      console.warn("[email] An open or click was not counted:", (error as Error).message);
    }
  };

  app.get("/email/open/:account/:message/:mark", (c) => {
    const { account, message, mark } = c.req.param();
    if (isSigned("open", [account, message, mark])) countInBackground("open", account, message);
    return c.body(PIXEL, 200, { "content-type": "image/gif", "cache-control": "no-store" });
  });

  app.get("/email/click/:account/:message/:mark", (c) => {
    const { account, message, mark } = c.req.param();
    const target = c.req.query("to") ?? "";
    // Redirect only to addresses from an email, because otherwise anybody could use the service for misleading links.
    if (!isSigned("click", [account, message, mark], target)) return c.notFound();
    // A suspended account may have sent misleading links, which must not work under the name of this service.
    const sender = accountById(service, account);
    if (!sender || isSuspended(sender, "email")) return notFoundPage();
    countInBackground("click", account, message);
    return c.redirect(target);
  });
}

function count(account: Account, kind: "open" | "click", message: string): void {
  const [number, time] = kind === "open" ? ["open", "opened"] : ["click", "clicked"];
  account.write((tx) =>
    tx.run(
      `UPDATE email_messages SET ${number}_count = ${number}_count + 1,
         first_${time}_at = coalesce(first_${time}_at, ?1), last_${time}_at = ?1
       WHERE id = ?2 AND track_opens = 1 AND deleted_at IS NULL`,
      tx.now,
      message,
    ),
  );
}
