/** What a step must be told before it can run. */
import type { ActionType, StepConfig, WorkflowStep } from "../api/workflows.ts";

const NEEDED: Partial<Record<ActionType, [key: keyof StepConfig, what: string]>> = {
  apply_tag: ["tag_name", "the tag"],
  remove_tag: ["tag_name", "the tag"],
  send_sms: ["body", "the message"],
  send_email: ["subject", "the subject"],
  create_task: ["title", "the title"],
  create_note: ["body", "the text"],
  update_field: ["field", "the field's name"],
  set_custom_field: ["field_key", "the field's key"],
  fire_webhook: ["url", "the URL"],
  add_to_campaign: ["campaign_id", "the campaign"],
  move_deal_stage: ["stage_id", "the stage"],
  create_deal: ["title", "the title"],
  set_deal_value: ["value", "the value"],
  set_status: ["status", "the status"],
};

/** The first thing that it lacks, in words that end a sentence. */
export function missingIn({ type, config }: WorkflowStep): string | undefined {
  const [key, what] = NEEDED[type] ?? [];
  if (key && !String(config[key] ?? "").trim()) return `${what} is missing`;
  if (type === "send_email" && !(config.body_html || config.body)?.trim()) {
    return "the message is missing";
  }
  return type === "delay" && config.until_date === "" ? "the date isn't picked yet" : undefined;
}
