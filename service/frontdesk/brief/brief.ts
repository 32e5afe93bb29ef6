/** The brief: what the user has told the receptionist about the business. */
import { z } from "zod";
import type { FrontdeskBrief } from "../../../domain/api/frontdesk.ts";
import { businessOf } from "../../billing/settings.ts";
import { text } from "../../core/http/read.ts";
import { typedPhone } from "../../core/settings/country.ts";
import { readSetting, writeSetting } from "../../core/settings/stored.ts";
import type { Tx } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { numbersOf } from "../../phone/numbers.ts";

const words = text(2_000);

/** The editor compares briefs as JSON, so the fields always have this order. */
export const briefSchema = z.object({
  business_name: text(200),
  where: words,
  one_liner: words,
  hours: words,
  after_hours: words,
  topics: z
    .array(
      z.object({
        topic: text(500),
        action: z.enum(["answer", "book", "message"]),
        note: words,
      }),
    )
    .max(50, "has more than 50 entries"),
  pricing: z.object({ stance: z.enum(["fixed", "ranges", "never"]), detail: text(5_000) }),
  booking: z.object({ allowed: words, needs_owner: words }),
  urgent: z.object({ what: words, action: z.enum(["handoff", "message"]) }),
  trust_caller_id: z.boolean(),
  fallback_phone: text(100),
  callers: z.object({ new: words, existing: words }),
  never: z.array(text(500)).max(50, "has more than 50 entries"),
  others: words,
  extra: text(10_000),
}) satisfies z.ZodType<FrontdeskBrief>;

const KEY = "frontdesk_brief";

export const savedBrief = (db: Db): FrontdeskBrief | null => readSetting(db, KEY, briefSchema);

export const saveBrief = (tx: Tx, brief: FrontdeskBrief): void => writeSetting(tx, KEY, brief);

export const spokenName = (db: Db): string =>
  savedBrief(db)?.business_name || businessOf(db).name || "our office";

/** Returns what is missing in the brief, as messages for the user. */
export function gapsIn(db: Db, brief: FrontdeskBrief): string[] {
  const gaps: string[] = [];
  if (!brief.business_name.trim()) gaps.push("The name of your business, as Ilvy says it");
  if (!brief.one_liner.trim()) gaps.push("What you do, in one line");
  if (!brief.hours.trim()) gaps.push("Your hours, as Ilvy says them");
  for (const { topic, action, note } of brief.topics) {
    if (!topic.trim()) gaps.push("What callers ask, in each of the things that people call about");
    else if (action === "answer" && !note.trim()) gaps.push(`What Ilvy says to “${topic.trim()}”`);
  }
  if (brief.pricing.stance !== "never" && !brief.pricing.detail.trim()) {
    gaps.push("The prices that Ilvy may tell");
  }
  const typed = brief.fallback_phone.trim();
  const cell = typedPhone(db, typed);
  if (typed && !cell) gaps.push(`Your cell: “${typed}” is no phone number`);
  if (cell && numbersOf(db).some(({ phone_number }) => phone_number === cell)) {
    gaps.push("Your cell: it has to be another number than those that Ilvy may answer");
  }
  return [...new Set(gaps)];
}

/** Returns the cell phone that rings if the receptionist doesn't take a call to her own number. */
export function fallbackPhone(db: Db): string | undefined {
  const typed = savedBrief(db)?.fallback_phone.trim();
  return (typed && typedPhone(db, typed)) || undefined;
}
