/**
 * Signed addresses from which a browser or player can load one sound without signing in, for ever or for a day or two.
 */

import { createHmac, timingSafeEqual } from "node:crypto";
import type { Hono } from "hono";
import { DAY_MS } from "../../../domain/durations.ts";
import { accountById } from "../../core/guests/private-links.ts";
import { refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import type { Account } from "../../core/store/account.ts";
import { soundReply } from "./files.ts";

/** Returns the same day until midnight, so that the links in a reloaded list don't change. */
export const endOfTomorrow = (now: Date) => Math.floor(now.getTime() / DAY_MS) + 2;

/** The address works until `expiryDay` begins, which is counted in days since 1970. 0 means for ever. */
export function soundAddress(
  service: Service,
  { id }: Pick<Account, "id">,
  file: string,
  expiryDay = 0,
): string {
  const signed = `${id}.${file}.${expiryDay}`;
  return `${service.publicUrl}/sounds/${signed}.${proofOf(service, signed)}`;
}

export function soundRoutes(app: Hono, service: Service): void {
  app.get("/sounds/:name", (c) => {
    const [id = "", file = "", expiryDay = "", proof = ""] = c.req.param("name").split(".");
    const expected = Buffer.from(proofOf(service, `${id}.${file}.${expiryDay}`));
    const given = Buffer.from(proof);
    const isOurs = given.length === expected.length && timingSafeEqual(given, expected);
    const isOver = Number(expiryDay) > 0 && service.now().getTime() >= Number(expiryDay) * DAY_MS;
    const account = isOurs && accountById(service, id);
    if (!account) throw refuse("NOT_FOUND", "There is no such recording.");
    if (isOver) throw refuse("LINK_EXPIRED", "This link no longer works. Play it in Halvery.");
    return soundReply(account, file);
  });
}

const proofOf = ({ secrets }: Service, signed: string) =>
  createHmac("sha256", secrets.key("sounds")).update(signed).digest("base64url");
