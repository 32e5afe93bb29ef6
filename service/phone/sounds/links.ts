/** Addresses at which a browser or a player fetches one sound without a sign-in, for ever or for a day or two. */

import { createHmac, timingSafeEqual } from "node:crypto";
import type { Hono } from "hono";
import { DAY_MS } from "../../../domain/durations.ts";
import { accountNamed } from "../../ground/guests/private-links.ts";
import { refuse } from "../../ground/refusal.ts";
import type { Service } from "../../ground/service.ts";
import type { Account } from "../../ground/store/account.ts";
import { soundReply } from "./files.ts";

/** The same all day, so that a list that is loaded again doesn't seem to have changed. */
export const tomorrow = (now: Date) => Math.floor(now.getTime() / DAY_MS) + 2;

/** `lastDay` counts from 1970; 0 stands for ever. */
export function soundAddress(
  service: Service,
  { id }: Pick<Account, "id">,
  file: string,
  lastDay = 0,
): string {
  const what = `${id}.${file}.${lastDay}`;
  return `${service.publicUrl}/sounds/${what}.${proofOf(service, what)}`;
}

export function soundRoutes(app: Hono, service: Service): void {
  app.get("/sounds/:name", (c) => {
    const [id = "", file = "", lastDay = "", proof = ""] = c.req.param("name").split(".");
    const expected = Buffer.from(proofOf(service, `${id}.${file}.${lastDay}`));
    const given = Buffer.from(proof);
    const isOurs = given.length === expected.length && timingSafeEqual(given, expected);
    const isOver = Number(lastDay) > 0 && service.now().getTime() >= Number(lastDay) * DAY_MS;
    const account = isOurs && accountNamed(service, id);
    if (!account) throw refuse("NOT_FOUND", "There is no such recording.");
    if (isOver) throw refuse("LINK_EXPIRED", "This link no longer works. Play it in Halvery.");
    return soundReply(account, file);
  });
}

const proofOf = ({ secrets }: Service, what: string) =>
  createHmac("sha256", secrets.key("sounds")).update(what).digest("base64url");
