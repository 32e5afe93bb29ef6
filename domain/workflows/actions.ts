/**
 * The types of steps: their texts, the settings that they need, and the values that later steps can read. If you add
 * one, the compiler asks for its function (`service/workflows/steps/index.ts`) and its form
 * (`renderer/workflows/steps/kinds.tsx`).
 */
import type { StepConfig, WorkflowStep } from "../api/workflows.ts";

export type ActionTone =
  "success" | "info" | "purple" | "warning" | "red" | "blue" | "green" | "pink" | "stone";

interface Action {
  label: string;
  /** A longer label for lists that have no summary. */
  option?: string;
  summary: string;
  tone: ActionTone;
  /** The settings without which the step can't run. */
  needs?: Partial<Record<keyof StepConfig, string>>;
  outputs?: Record<string, string>;
}

const TAG_OUTPUTS = {
  tag_name: "tag name",
  entity_type: "entity type",
  entity_id: "entity id",
};

/** The most popular types come first. */
const actionTypeCatalog = {
  send_email: {
    label: "Send email",
    summary: "Send an email from your default email account.",
    tone: "info",
    needs: { subject: "the subject", body_html: "the message" },
    outputs: {
      message_id: "message id",
      rfc_message_id: "RFC message id",
      to: "to address",
      subject: "subject",
      contact_id: "contact id",
    },
  },
  send_sms: {
    label: "Send SMS",
    summary: "Send an SMS through your default Twilio number.",
    tone: "info",
    needs: { body: "the message" },
    outputs: {
      message_id: "message id",
      segments: "segment count",
      status: "status (queued/sent/...)",
      to: "to number",
      contact_id: "contact id",
    },
  },
  ilvy_call: {
    label: "Frontdesk call",
    summary:
      "Fire a Frontdesk outbound call to the trigger contact. Charged per minute at your standard Frontdesk rate.",
    tone: "pink",
  },
  create_task: {
    label: "Create task",
    summary: "Add a follow-up task, optionally linked to a contact.",
    tone: "purple",
    needs: { title: "the title" },
    outputs: {
      task_id: "task id",
      title: "task title",
      due_at: "due date (ISO)",
      contact_id: "linked contact id",
    },
  },
  apply_tag: {
    label: "Apply tag",
    summary: "Attach a tag to the trigger entity or a contact you pick.",
    tone: "success",
    needs: { tag_name: "the tag" },
    outputs: TAG_OUTPUTS,
  },
  set_status: {
    label: "Set contact status",
    summary: "Move this run's contact to a status — Customer, Past client…",
    tone: "green",
    needs: { status: "the status" },
    outputs: {
      contact_id: "contact id",
      status: "status name",
      changed: "changed (false if it already had it)",
    },
  },
  create_note: {
    label: "Create note",
    summary: "Drop a note on a contact, company, or deal.",
    tone: "purple",
    needs: { body: "the text" },
    outputs: {
      note_id: "note id",
      entity_type: "entity type",
      entity_id: "entity id",
      body: "note body",
    },
  },
  add_to_campaign: {
    label: "Add to campaign",
    summary: "Put this run's contact into an ongoing campaign, at its first step.",
    tone: "blue",
    needs: { campaign_id: "the campaign" },
  },
  create_deal: {
    label: "Create deal",
    summary: "Add a deal for this run's contact, in a stage you pick.",
    tone: "purple",
    needs: { title: "the title" },
    outputs: {
      deal_id: "new deal id",
      title: "deal title",
      value_cents: "value in cents",
    },
  },
  move_deal_stage: {
    label: "Move deal to stage",
    summary: "Move the deal to a pipeline stage, as dragging it on the board does.",
    tone: "purple",
    needs: { stage_id: "the stage" },
    outputs: {
      deal_id: "deal id",
      stage_name: "stage name",
      moved: "moved (false if it was already there)",
    },
  },
  set_deal_value: {
    label: "Set deal value",
    summary: "Change the deal's value.",
    tone: "purple",
    needs: { value: "the value" },
    outputs: { deal_id: "deal id", value_cents: "value in cents" },
  },
  update_field: {
    label: "Update field",
    summary: "Change a field on the trigger entity (allow-listed columns only).",
    tone: "warning",
    needs: { field: "the field's name" },
    outputs: {
      entity_type: "entity type",
      entity_id: "entity id",
      field: "field name",
      value: "new value",
    },
  },
  set_custom_field: {
    label: "Set custom field",
    summary: "Write a value to a custom field defined in Settings → Custom fields.",
    tone: "warning",
    needs: { field_key: "the field's key" },
    outputs: {
      entity_type: "entity type",
      entity_id: "entity id",
      field_key: "custom field key",
      value: "new value",
    },
  },
  remove_tag: {
    label: "Remove tag",
    summary: "Detach a tag from the trigger entity.",
    tone: "success",
    needs: { tag_name: "the tag" },
    outputs: TAG_OUTPUTS,
  },
  fire_webhook: {
    label: "Fire webhook",
    summary: "POST to an external URL — Slack, Zapier, your own service.",
    tone: "red",
    needs: { url: "the URL" },
    outputs: {
      url: "webhook URL",
      method: "HTTP method",
      status_code: "response status code",
      response_body: "response body (text)",
    },
  },
  delay: {
    label: "Wait",
    option: "Wait / delay",
    summary: "Pause the workflow for a while, or until a time of day or a date.",
    tone: "warning",
    outputs: {
      delay_seconds: "seconds waited",
      resumed_from: '"inline" or "cron"',
    },
  },
  branch: {
    label: "Branch",
    option: "Branch (if/else)",
    summary: "If/else — run different steps based on a condition.",
    tone: "stone",
    outputs: {
      passed: "condition matched (true/false)",
      ran: "sub-steps that ran",
    },
  },
} satisfies Record<string, Action>;

export type ActionType = keyof typeof actionTypeCatalog;
export const ACTION_TYPES = Object.keys(actionTypeCatalog) as ActionType[];

export const actionOf = (type: ActionType): Action => actionTypeCatalog[type];

/** Names the first setting that is missing. The text can end a sentence. */
export function missingSetting({ type, config }: WorkflowStep): string | undefined {
  if (type === "delay" && config.until_date != null) return dateProblem(config.until_date.trim());
  const given: StepConfig = { ...config, body_html: htmlIn(config) };
  const needs = Object.entries(actionOf(type).needs ?? {}) as [keyof StepConfig, string][];
  const missing = needs.find(([key]) => !String(given[key] ?? "").trim());
  return missing && `${missing[1]} is missing`;
}

function dateProblem(date: string): string | undefined {
  if (!date) return "the date isn't picked yet";
  const isRead = date.includes("{{") || /^\d{4}-\d\d-\d\d(T|$)/.test(date);
  return isRead ? undefined : `"${date.slice(0, 80)}" is not a date such as 2027-03-08`;
}

/** Older steps store their HTML as `body`. */
export const htmlIn = ({ body_html, body }: StepConfig): string => body_html ?? body ?? "";
