/** Decides who answers calls: by the user's hours, or by a mode that the user has chosen for a while. */
import { z } from "zod";
import type { FrontdeskModeSettings } from "../../domain/api/frontdesk.ts";
import { mergeWithStored } from "../core/records/changes.ts";
import { deleteSetting, readSetting, writeSetting } from "../core/settings/stored.ts";
import { accountZone } from "../core/settings/zone.ts";
import type { Tx } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { type AnsweringHours, modeAt } from "../phone/answering/function.ts";
import { updateAnsweringSoon } from "../phone/answering/scheduling.ts";
import { numbersOf } from "../phone/numbers.ts";
import { storedAgent } from "./agent/account.ts";
import { isAnswering, missingFor, notReady } from "./agent/readiness.ts";
import { SPENT, spentUntil } from "./calls/spending.ts";

const time = z.string().regex(/^([01]\d|2[0-3]):[0-5]\d$/, "is no time such as 09:00");
const weekday = z.string().regex(/^[0-6]$/, "is no weekday");
const hours = z.object({
  days: z.record(weekday, z.array(z.tuple([time, time])).max(10)),
});
const override = z.object({
  mode: z.enum(["ilvy", "me"]),
  until: z.iso.datetime({ offset: true, error: "is no time" }),
});
export const modeChanges = z.object({ override: override.nullish(), hours: hours.nullish() });

const HOURS = "frontdesk_hours";
const OVERRIDE = "frontdesk_override";

/** `before` is what the user's page showed, so that changes by others stay. */
export function saveModes(
  tx: Tx,
  { before, ...patch }: z.output<typeof modeChanges> & { before?: object },
): void {
  const { hours } = modeSettings(tx, new Date(tx.now));
  const next = mergeWithStored({ hours }, { hours: patch.hours, before });
  storeOrForget(tx, HOURS, next.hours);
  storeOrForget(tx, OVERRIDE, patch.override);
  updateAnsweringSoon(tx);
}

function storeOrForget(tx: Tx, key: string, value: object | null | undefined): void {
  if (value) writeSetting(tx, key, value);
  else if (value === null) deleteSetting(tx, key);
}

export function modeSettings(db: Db, now: Date): FrontdeskModeSettings {
  const chosen = readSetting(db, OVERRIDE, override);
  const ilvy_enabled = isAnswering(db);
  const off_because = whyOff(db, now);
  return {
    mode_now:
      ilvy_enabled && !off_because ? modeAt(answeringHours(db), now) : "ring_then_voicemail",
    override: chosen && Date.parse(chosen.until) > now.getTime() ? chosen : null,
    ilvy_enabled,
    off_because,
    hours: readSetting(db, HOURS, hours),
    timezone: accountZone(db),
  };
}

/** Returns why the receptionist takes no calls. Null also if she has no number to answer. */
export function whyOff(db: Db, now: Date): string | null {
  if (!numbersOf(db).some((number) => number.voice_enabled && number.ilvy_answers_inbound))
    return null;
  const problem = storedAgent(db)?.problem;
  if (problem) return problem;
  const [missing] = missingFor(db);
  if (missing) return notReady(missing);
  return spentUntil(db, now) ? `${SPENT} You can raise it in Settings → Frontdesk.` : null;
}

export function answeringHours(db: Db): AnsweringHours {
  const chosen = readSetting(db, OVERRIDE, override);
  return {
    override: chosen && {
      mode: chosen.mode === "ilvy" ? "ilvy" : "ring_then_ilvy",
      until: chosen.until,
    },
    hours: readSetting(db, HOURS, hours)?.days,
    zone: accountZone(db),
  };
}
