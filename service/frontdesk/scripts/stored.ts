/** The agent's stored settings and playbooks. */
import { z } from "zod";
import type { AgentScript } from "../../../domain/api/frontdesk.ts";
import { text } from "../../core/http/read.ts";
import { readSetting, writeSetting } from "../../core/settings/stored.ts";
import type { Tx } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";

const words = text(5_000).nullable().default(null);

/** A list that can't be read counts as empty. */
export const scriptSchema = z.object({
  company_name: words,
  company_one_liner: words,
  product_description: words,
  value_proposition: words,
  target_customer: words,
  pricing_summary: words,
  offer_details: words,
  first_message_with_name: words,
  first_message_without_name: words,
  objection_handlers: z.array(z.unknown()).max(50).catch([]),
  pre_qual_questions: z.array(z.coerce.string()).max(50).catch([]),
  meeting_booking_url: words,
  voicemail_recording_url: words,
  custom_prompt_additions: words,
}) satisfies z.ZodType<AgentScript>;

export const cents = z.number().int().min(0);

export const configSchema = scriptSchema.extend({
  enabled: z.boolean().default(false),
  max_call_duration_sec: z.number().int().min(30).max(7_200).default(600),
  daily_spend_cap_cents: cents.default(1_000),
  monthly_spend_cap_cents: cents.default(10_000),
  credit_burn_alarm_cents_per_hour: cents.default(500),
});

const KEY = "agent_config";

/** Returns null until somebody saves settings. The default caps apply from the first call (`calls/spending.ts`). */
export const savedConfig = (db: Db): z.output<typeof configSchema> | null =>
  readSetting(db, KEY, configSchema);

export const saveConfig = (tx: Tx, config: z.output<typeof configSchema>): void =>
  writeSetting(tx, KEY, config);

const flag = (defaultValue: boolean) => z.boolean().default(defaultValue);

export const playbookSchema = z.object({
  name: text(200).trim().min(1, "is missing"),
  purpose: words,
  call_goal: words,
  is_default: flag(false),
  enabled: flag(true),
  config: scriptSchema.default(() => scriptSchema.parse({})),
  ai_disclosure_enabled: flag(false),
  ai_disclosure_text: words,
  is_inbound_default: flag(false),
  post_call_crm_updates_enabled: flag(true),
});

export interface StoredPlaybook {
  id: string;
  user_id: string;
  key: string;
  content: z.output<typeof playbookSchema>;
  created_at: string;
  updated_at: string;
}

export function playbooksOf(db: Db): StoredPlaybook[] {
  return db
    .all<Omit<StoredPlaybook, "content"> & { content: string }>(
      "SELECT * FROM playbooks WHERE deleted_at IS NULL ORDER BY created_at, id",
    )
    .map((row) => ({ ...row, content: playbookSchema.parse(JSON.parse(row.content)) }));
}
