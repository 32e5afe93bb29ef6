/** A text for callers whom nobody answered: within minutes or not at all, and not after every call. */

import { z } from "zod";
import type { MissedCallText } from "../../../domain/api/phone/calls.ts";
import { HOUR_MS } from "../../../domain/durations.ts";
import { phoneKey } from "../../../domain/phone.ts";
import { asSentence } from "../../../domain/text.ts";
import { businessOf } from "../../billing/settings.ts";
import type { App } from "../../core/area.ts";
import { readBody, text } from "../../core/http/read.ts";
import { listenAsync } from "../../core/jobs/events.ts";
import { mergeWithStored, withBefore } from "../../core/records/changes.ts";
import { Refusal } from "../../core/refusal.ts";
import { readSetting, writeSetting } from "../../core/settings/stored.ts";
import { insert, type Tx } from "../../core/store/account.ts";
import { actingAs } from "../../core/store/acting.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { timeAfter } from "../../core/store/times.ts";
import { isNumberOptedOut } from "../../sending/do-not-contact.ts";
import { forStranger, isStranger } from "../../sending/strangers.ts";
import { isSuspended } from "../../sending/suspended.ts";
import { writeText } from "../../texts/composing.ts";
import { sendNow } from "../../texts/sending.ts";
import { contactByPhone } from "../../texts/texts.ts";
import { numbersOf } from "../numbers.ts";
import { isReached } from "./reached.ts";

const KEY = "missed_call_text";
const MAX_LENGTH = 320;
const DEFAULT_MESSAGE =
  "Hi, this is {{business_name}}. Sorry we missed your call. How can we help? Just reply to this text.";
const MAX_DELAY_MS = 15 * 60_000;
const INTERVAL_MS = 12 * HOUR_MS;

const settings = z.object({ enabled: z.boolean(), message: z.string().nullable() });
const changes = z.object({
  enabled: z.boolean().optional(),
  message: text(MAX_LENGTH)
    .refine((typed) => typed.trim(), "is missing")
    .nullish(),
});

export function missedTextRoutes(app: App): void {
  app.get("/missed-call-text", (c) => c.json(toMissedCallText(c.var.account)));

  app.put("/missed-call-text", async (c) => {
    const body = await readBody(c, withBefore(changes));
    const { account } = c.var;
    account.write((tx) => {
      const before = settingsOf(tx);
      const { enabled, message } = mergeWithStored(before, body);
      writeSetting(tx, KEY, {
        enabled: enabled ?? before.enabled,
        message: message === undefined ? before.message : message,
      });
    });
    return c.json(toMissedCallText(account));
  });
}

const settingsOf = (db: Db) => readSetting(db, KEY, settings) ?? { enabled: false, message: null };
const toMissedCallText = (db: Db): MissedCallText => ({
  ...settingsOf(db),
  default_message: DEFAULT_MESSAGE,
  max_length: MAX_LENGTH,
});

export const onCallCompleted = listenAsync(
  ["call.completed"],
  async ({ payload: call }, { service, account }) => {
    const ended = Date.parse(call.started_at) + call.duration_seconds * 1_000;
    if (account.now().getTime() - ended > MAX_DELAY_MS) return;
    if (await isReached(service, account, call)) return;
    try {
      const id = account.write((tx) => writeOnce(tx, call.from_number ?? "", call.to_number));
      if (id) await sendNow(service, account, id);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      console.warn("[phone] A caller got no text:", error.message);
    }
  },
  {
    wants: ({ payload: call }, db) =>
      call.direction === "inbound" &&
      // A user who declines a call may be busy with a customer.
      ["missed", "rejected", "voicemail"].includes(call.status) &&
      call.from_number &&
      settingsOf(db).enabled,
  },
);

/** Throws if strangers have cost too much today, because anyone can call with somebody else's number. */
function writeOnce(tx: Tx, to: string, called: string | null): string | undefined {
  const phone_key = phoneKey(to);
  const since = timeAfter(tx.now, -INTERVAL_MS);
  const wasTexted = tx.get(
    "SELECT id FROM missed_call_texts WHERE phone_key = ? AND created_at > ?",
    phone_key,
    since,
  );
  const isOwn = numbersOf(tx).some(({ phone_number }) => phone_number === to);
  if (wasTexted || isOwn || isNumberOptedOut(tx, to) || isSuspended(tx, "text")) {
    return undefined;
  }
  tx.run("DELETE FROM missed_call_texts WHERE created_at <= ?", since);
  insert(tx, "missed_call_texts", { phone_key });
  const name = businessOf(tx).name || "us";
  const body = (settingsOf(tx).message ?? DEFAULT_MESSAGE)
    .replaceAll("{{business_name}}.", () => asSentence(name))
    .replaceAll("{{business_name}}", () => name);
  const from_number_id = numbersOf(tx).find(({ phone_number }) => phone_number === called)?.id;
  const by = { kind: "schedule", id: KEY, name: "Missed-call text" } as const;
  const contact = contactByPhone(tx, to);
  const isForStranger = !contact || isStranger(tx, contact.id, true);
  const acting = actingAs(tx, by);
  return writeText(isForStranger ? forStranger(acting) : acting, { to, body, from_number_id });
}
