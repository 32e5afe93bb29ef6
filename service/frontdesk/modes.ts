/** Who answers when: the user's hours, and what they chose until a time. */
import { z } from "zod";
import type { FrontdeskModeSettings } from "../../domain/api/frontdesk.ts";
import type { App } from "../ground/area.ts";
import { readBody } from "../ground/http/read.ts";
import { changing, withOthersChanges } from "../ground/records/changes.ts";
import { refuse } from "../ground/refusal.ts";
import { forget, readStored, store } from "../ground/settings/stored.ts";
import { accountZone } from "../ground/settings/zone.ts";
import type { Tx } from "../ground/store/account.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { type AnsweringHours, modeAt } from "../phone/answering/function.ts";
import { answerAnew } from "../phone/answering/renewal.ts";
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
const changes = z.object({ override: override.nullish(), hours: hours.nullish() });

const DAYS = ["Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"];
const HOURS = "frontdesk_hours";
const OVERRIDE = "frontdesk_override";

export function modeRoutes(app: App): void {
  app.get("/frontdesk-settings", (c) => c.json(shownSettings(c.var.account, c.var.account.now())));

  app.patch("/frontdesk-settings", async (c) => {
    const { before, ...patch } = await readBody(c, changing(changes));
    const { account } = c.var;
    for (const [day, ranges] of Object.entries(patch.hours?.days ?? {})) {
      if (ranges.every(([start, end]) => start !== end)) continue;
      throw refuse("INVALID_BODY", `On ${DAYS[Number(day)]}, the hours end when they begin.`);
    }
    account.write((tx) => {
      const { hours } = shownSettings(tx, account.now());
      const next = withOthersChanges({ hours }, { hours: patch.hours, before });
      change(tx, HOURS, next.hours);
      change(tx, OVERRIDE, patch.override);
      answerAnew(tx);
    });
    return c.json(shownSettings(account, account.now()));
  });
}

function change(tx: Tx, key: string, value: object | null | undefined): void {
  if (value) store(tx, key, value);
  else if (value === null) forget(tx, key);
}

function shownSettings(db: Db, now: Date): FrontdeskModeSettings {
  const chosen = readStored(db, OVERRIDE, override);
  const ilvy_enabled = isAnswering(db);
  const off_because = whyOff(db, now);
  return {
    mode_now:
      ilvy_enabled && !off_because ? modeAt(answeringHours(db), now) : "ring_then_voicemail",
    override: chosen && Date.parse(chosen.until) > now.getTime() ? chosen : null,
    ilvy_enabled,
    off_because,
    hours: readStored(db, HOURS, hours),
    timezone: accountZone(db),
  };
}

/** Null also where no number is hers to answer. */
export function whyOff(db: Db, now: Date): string | null {
  if (!numbersOf(db).some((one) => one.voice_enabled && one.ilvy_answers_inbound)) return null;
  const problem = storedAgent(db)?.problem;
  if (problem) return problem;
  const [missing] = missingFor(db);
  if (missing) return notReady(missing);
  return spentUntil(db, now) ? `${SPENT} You can raise it in Settings → Frontdesk.` : null;
}

/** As the function at Twilio goes by them. */
export function answeringHours(db: Db): AnsweringHours {
  const chosen = readStored(db, OVERRIDE, override);
  return {
    override: chosen && {
      mode: chosen.mode === "ilvy" ? "ilvy" : "ring_then_ilvy",
      until: chosen.until,
    },
    hours: readStored(db, HOURS, hours)?.days,
    zone: accountZone(db),
  };
}
