/** Tells the owner who can open the booking pages, and whether guests get emails. */
import type { BookingSite } from "../../domain/api/calendar.ts";
import { siteAddress } from "../core/guests/shop.ts";
import { reachOf } from "../core/http/public-address.ts";
import { noMailServerMessage, senderAddress } from "../core/mail/mail.ts";
import type { Service } from "../core/service.ts";
import type { Db } from "../core/store/sqlite.ts";
import { canSendEmail } from "./sender.ts";

export const siteOf = (service: Service, db: Db): BookingSite => ({
  base_url: siteAddress(service),
  reach: reachOf(service),
  sends_mail: canSendEmail(service, db),
  own_sender: noMailServerMessage(service) ? null : senderAddress(service),
});
