/**
 * Receives texts. If the service has a public address, Twilio delivers them at once. Otherwise the service fetches
 * them. Each is stored only once, also if its conversation was deleted meanwhile.
 */

import { randomUUID } from "node:crypto";
import { setImmediate } from "node:timers/promises";
import type { Hono } from "hono";
import { z } from "zod";
import { HOUR_MS } from "../../domain/durations.ts";
import { publicAddress } from "../core/http/public-address.ts";
import { check } from "../core/http/read.ts";
import { type JobHandler, schedule } from "../core/jobs/jobs.ts";
import type { Twilio } from "../core/providers/twilio.ts";
import { Refusal, refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import type { Account, Tx } from "../core/store/account.ts";
import { quietIfOld } from "../core/store/restored.ts";
import { fetchSince } from "../core/store/times.ts";
import { waitUntilFree, writeWhenFree } from "../core/store/wait-until-free.ts";
import { connectedTwilio, isLoginRefused, storeLoginProblem } from "../phone/connection.ts";
import { incomingPath, type Line, lineOf } from "../phone/lines.ts";
import { numbersOf } from "../phone/numbers.ts";
import { emptyResponse, readTwilioRequest } from "../phone/twilio-requests.ts";
import { noteFetch } from "../sending/replies-fetched.ts";
import { applyKeyword } from "./opt-outs.ts";
import { TEMPORARY_ERRORS, updateStatus } from "./outcome.ts";
import { expectMedia } from "./pictures.ts";
import { addText, contactByPhone, logText } from "./texts.ts";

interface Incoming {
  /** The provider's id of the text. */
  sid: string;
  from: string;
  to: string;
  body: string;
  sent_at?: string;
  media?: { content_type: string; address: string }[];
}

/** Returns whether the text is new. */
function receiveText(tx: Tx, { sid, from, to, body, sent_at, media = [] }: Incoming): boolean {
  if (tx.get("SELECT id FROM sms_messages WHERE twilio_sid = ?", sid)) return false;
  const at = sent_at ?? tx.now;
  const id = addText(tx, {
    contact_id: contactByPhone(tx, from)?.id ?? null,
    direction: "inbound",
    body,
    from_number: from,
    to_number: to,
    twilio_sid: sid,
    sent_at: at,
    media,
  });
  expectMedia(tx, id, media);
  applyKeyword(tx, from, body, at);
  logText(quietIfOld(tx, at), id, "sms.received");
  return true;
}

const testText = z.object({
  from: z.string(),
  to: z.string(),
  body: z.string(),
  /** The user's login, if no account has the number. */
  account: z.string().optional(),
});

/** For `http/test-inbound.ts`. */
export function receiveTestText(service: Service, request: Record<string, unknown>): object {
  const { account: login, ...text } = check(testText, request, "INVALID_BODY");
  const owner = service.directory.get<{ id: string }>(
    `SELECT user_id AS id FROM phone_numbers WHERE phone_number = ?
     UNION ALL SELECT id FROM identities WHERE email = ? LIMIT 1`,
    text.to,
    login,
  );
  if (!owner) throw refuse("NOT_FOUND", `Nobody has the number ${text.to}.`);
  const sid = `SM${randomUUID().replaceAll("-", "")}`;
  const inserted = service.account(owner.id).write((tx) => receiveText(tx, { sid, ...text }));
  return { inserted: Number(inserted) };
}

/** Returns how many texts are new. */
export async function fetchTexts(service: Service, account: Account): Promise<number> {
  const twilio = connectedTwilio(service, account);
  if (!twilio) return 0;
  const lines = numbersOf(account).flatMap(
    ({ phone_number }) => lineOf(account, phone_number) ?? [],
  );
  const faults: unknown[] = [];
  let inserted = 0;
  for (const line of lines) {
    try {
      inserted += await fetchTextsOf(account, twilio, line);
    } catch (error) {
      if (!(error instanceof Refusal) || TEMPORARY_ERRORS.includes(error.code)) throw error;
      // The subaccount of this number may be closed. The other numbers still get texts.
      faults.push(error);
    }
  }
  if (faults.length > 0 && faults.length === lines.length) throw faults[0];
  return inserted;
}

async function fetchTextsOf(account: Account, twilio: Twilio, line: Line): Promise<number> {
  const { phone_number: to, account_sid, created_at, asked_at } = line;
  const now = account.now();
  // Twilio lists some texts late.
  const since = new Date(fetchSince(asked_at, created_at, now) - HOUR_MS);
  const messages = await twilio.messages(account_sid, { to }, since);
  let inserted = 0;
  // Twilio lists the newest first, but a STOP only counts until the next START.
  for (const message of messages.reverse()) {
    const { sid, direction, from, body, date_sent, date_created, num_media } = message;
    const at = new Date(Date.parse(date_sent) || Date.parse(date_created));
    // Texts from before the number was connected belong to the program that used it then. Twilio's times are whole
    // seconds.
    const isOurs = direction === "inbound" && at.getTime() >= Date.parse(created_at) - 1_000;
    if (!isOurs || account.get("SELECT id FROM sms_messages WHERE twilio_sid = ?", sid)) continue;
    const media = await mediaOf(twilio, account_sid, sid, Number(num_media) || 0);
    const text = { sid, from, to, body, media, sent_at: at.toISOString() };
    if (await writeWhenFree(account, (tx) => receiveText(tx, text))) inserted++;
    // Lets other requests in between, because there may be hundreds of texts after a holiday.
    await setImmediate();
  }
  // Twilio filters by whole days, so there is no need to store the time more often.
  if (Math.abs(now.getTime() - Date.parse(asked_at ?? "1970")) > HOUR_MS) {
    await writeWhenFree(account, (tx) =>
      tx.run("UPDATE twilio_lines SET asked_at = ? WHERE phone_number = ?", tx.now, to),
    );
  }
  return inserted;
}

/** If Twilio refuses the pictures, the text is stored without them. */
async function mediaOf(twilio: Twilio, accountSid: string, sid: string, count: number) {
  if (count === 0) return [];
  return twilio.media(accountSid, sid).catch((error) => {
    if (!(error instanceof Refusal) || TEMPORARY_ERRORS.includes(error.code)) throw error;
    return Array.from({ length: count }, () => ({ content_type: "", address: "" }));
  });
}

const POLL_MS = 60_000;
/** With a public address, this only finds texts that came while the service was closed. */
const SLOW_POLL_MS = 15 * 60_000;

export const fetchTextsJob: JobHandler = {
  async run({ service, account, job }) {
    let dueAt = publicAddress(service) ? SLOW_POLL_MS : POLL_MS;
    try {
      await fetchTexts(service, account);
      await waitUntilFree(account);
      storeLoginProblem(account);
      noteFetch(account, job, true);
    } catch (error) {
      await waitUntilFree(account);
      storeLoginProblem(account, error);
      noteFetch(account, job, false);
      console.debug("[texts] New texts could not be asked for:", (error as Error).message);
      // Automatic texts wait for the next try, so it comes soon. A login that Twilio refuses isn't tried every minute.
      dueAt = isLoginRefused(error) ? SLOW_POLL_MS : POLL_MS;
    }
    return (tx) => {
      const isConnected = tx.get("SELECT id FROM twilio_accounts WHERE is_main = 1");
      if (isConnected) schedule(tx, { kind: "texts.ask", key: "account", dueAt });
    };
  },
};

export function webhookRoutes(app: Hono, service: Service): void {
  app.post(incomingPath(":account"), async (c) => {
    const { account, form } = await readTwilioRequest(c, service);
    const { MessageSid: sid = "", From: from = "", To: to = "", Body: body = "" } = form;
    const media = Array.from({ length: Math.min(Number(form.NumMedia) || 0, 10) }, (_, n) => ({
      content_type: form[`MediaContentType${n}`] ?? "",
      address: form[`MediaUrl${n}`] ?? "",
    }));
    account.write((tx) => receiveText(tx, { sid, from, to, body, media }));
    return emptyResponse();
  });

  app.post("/twilio/:account/states", async (c) => {
    const { account, form } = await readTwilioRequest(c, service);
    const { MessageSid: sid = "", MessageStatus: status = "", ErrorCode: error_code } = form;
    account.write((tx) => {
      const text = tx.get<{ id: string }>(
        "SELECT id FROM sms_messages WHERE twilio_sid = ? AND deleted_at IS NULL",
        sid,
      );
      if (text) updateStatus(tx, text.id, { status, error_code, error_message: null });
    });
    return emptyResponse();
  });
}
