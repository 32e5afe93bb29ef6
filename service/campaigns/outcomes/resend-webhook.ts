/** Receives Resend's webhook events about emails, if Resend can reach the service. */

import type { Hono } from "hono";
import { HOUR_MS } from "../../../domain/durations.ts";
import { openPrivateToken } from "../../core/guests/private-links.ts";
import { readJson, SMALL_BODY } from "../../core/http/read.ts";
import { signedMailEvent } from "../../core/providers/resend.ts";
import { refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import type { Account } from "../../core/store/account.ts";
import { runOnce } from "../../core/store/once.ts";
import { waitUntilFree } from "../../core/store/wait-until-free.ts";
import { resendAccount } from "../resend/connection.ts";
import { saveOutcome } from "./outcome.ts";

export function serveResendWebhook(app: Hono, service: Service): void {
  app.post("/resend/events/:token", async (c) => {
    const account = openPrivateToken(service, "mail events", c.req.param("token"))?.account;
    const secret = account && resendAccount(account)?.webhook_secret;
    if (!secret) throw refuse("NOT_FOUND", "Nobody listens here.");
    const header = (name: string) => c.req.header(`svix-${name}`) ?? "";
    const event = signedMailEvent(
      (await readJson(c, SMALL_BODY.limit)).toString(),
      { id: header("id"), timestamp: header("timestamp"), signature: header("signature") },
      service.secrets.open(secret, account.id),
      service.now().getTime(),
    );
    const { email_id, to, bounce, failed, suppressed } = event.data;
    await waitUntilFree(account);
    if (email_id && isBeingSent(account, email_id)) {
      throw refuse("CONFLICT", "This mail isn't noted yet. Tell it again later.");
    }
    // Resend sends an event again if the reply takes too long, so each is stored only once.
    account.write((tx) =>
      runOnce(tx, `resend ${header("id")}`, () => {
        if (email_id) {
          saveOutcome(tx, {
            mail: email_id,
            to,
            what: event.type.replace("email.", ""),
            at: new Date(event.created_at).toISOString(),
            bounce: event.type === "email.bounced" ? bounce?.type : undefined,
            reason: bounce?.message ?? failed?.reason ?? suppressed?.message,
            isCounted: true,
          });
        }
        return {};
      }),
    );
    return c.json({ ok: true });
  });
}

/** An event can arrive before Resend's reply with the ids, above all if the connection broke. */
const isBeingSent = (account: Account, mail: string): boolean =>
  !account.get("SELECT 1 FROM campaign_messages WHERE outside_id = ?", mail) &&
  account.get(
    "SELECT 1 FROM campaign_batches WHERE created_at >= ? LIMIT 1",
    new Date(account.now().getTime() - HOUR_MS).toISOString(),
  ) !== undefined;
