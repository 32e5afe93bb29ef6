/**
 * Chooses the sender of emails to guests: the user's own mailbox if one is connected, otherwise the service's mail
 * server. The user may also choose one. If that stops working, the service or another mailbox sends the emails.
 */
import { z } from "zod";
import { resendAccount } from "../campaigns/resend/connection.ts";
import type { App } from "../core/area.ts";
import { readBody, text } from "../core/http/read.ts";
import { noMailServerMessage } from "../core/mail/mail.ts";
import type { Service } from "../core/service.ts";
import { readSetting, writeSetting } from "../core/settings/stored.ts";
import type { Db } from "../core/store/sqlite.ts";
import { type ChosenSender, presentSender } from "../email/customers.ts";
import { mailboxes } from "../email/mailboxes.ts";
import { mainAccount } from "../phone/connection.ts";
import { senderFor } from "../phone/numbers.ts";

const KEY = "booking_sender";
const choice = z.object({
  sender: text(300).regex(
    /^(auto|halvery|resend|smtp:\S+@\S+)$/,
    "is none of the senders on offer",
  ),
});

export function senderRoutes(app: App): void {
  const path = "/meeting-types/email-sender";
  app.get(path, (c) => c.json({ sender: senderName(c.var.account) }));
  app.put(path, async (c) => {
    const chosen = await readBody(c, choice);
    c.var.account.write((tx) => writeSetting(tx, KEY, chosen));
    return c.json(chosen);
  });
}

export const canSendEmail = (service: Service, db: Db): boolean =>
  (senderName(db) !== "halvery" && mailboxes(db).length > 0) ||
  (senderName(db) === "resend" && resendAccount(db) !== undefined) ||
  !noMailServerMessage(service);

export const canSendTexts = (db: Db): boolean =>
  senderFor(db) !== undefined && mainAccount(db) !== undefined;

const senderName = (db: Db): string => readSetting(db, KEY, choice)?.sender ?? "auto";

export function chosenSender(service: Service, db: Db): ChosenSender {
  const name = senderName(db);
  if (name === "auto") return {};
  if (name === "halvery" || name === "resend") return { send_via: name };
  const chosen: ChosenSender = { send_via: "smtp", from_email: name.replace("smtp:", "") };
  return noMailServerMessage(service) ? presentSender(service, db, chosen) : chosen;
}
