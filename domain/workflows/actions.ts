/** The 17 things that a step can do, as people pick them, and what later steps can read of each. */
import type { ActionType } from "../api/workflows.ts";

export type ActionTone =
  "success" | "info" | "purple" | "warning" | "red" | "blue" | "green" | "pink" | "stone";

interface Action {
  type: ActionType;
  label: string;
  summary: string;
  tone: ActionTone;
  outputs: readonly StepOutput[];
}

export interface StepOutput {
  key: string;
  label: string;
}

const outputs = (keys: Record<string, string>): StepOutput[] =>
  Object.entries(keys).map(([key, label]) => ({ key, label }));

const TAGGED = outputs({
  tag_name: "tag name",
  entity_type: "entity type",
  entity_id: "entity id",
});

/** In the order of the catalogue. */
export const actionTypeCatalog: readonly Action[] = [
  {
    type: "apply_tag",
    label: "Apply tag",
    summary: "Attach a tag to the trigger entity or a contact you pick.",
    tone: "success",
    outputs: TAGGED,
  },
  {
    type: "remove_tag",
    label: "Remove tag",
    summary: "Detach a tag from the trigger entity.",
    tone: "success",
    outputs: TAGGED,
  },
  {
    type: "send_sms",
    label: "Send SMS",
    summary: "Send an SMS through your default Twilio number.",
    tone: "info",
    outputs: outputs({
      message_id: "message id",
      segments: "segment count",
      status: "status (queued/sent/...)",
      to: "to number",
      contact_id: "contact id",
    }),
  },
  {
    type: "send_email",
    label: "Send email",
    summary: "Send an email from your default email account.",
    tone: "info",
    outputs: outputs({
      message_id: "message id",
      rfc_message_id: "RFC message id",
      to: "to address",
      subject: "subject",
      contact_id: "contact id",
    }),
  },
  {
    type: "create_task",
    label: "Create task",
    summary: "Add a follow-up task, optionally linked to a contact.",
    tone: "purple",
    outputs: outputs({
      task_id: "task id",
      title: "task title",
      due_at: "due date (ISO)",
      contact_id: "linked contact id",
    }),
  },
  {
    type: "create_note",
    label: "Create note",
    summary: "Drop a note on a contact, company, or deal.",
    tone: "purple",
    outputs: outputs({
      note_id: "note id",
      entity_type: "entity type",
      entity_id: "entity id",
      body: "note body",
    }),
  },
  {
    type: "update_field",
    label: "Update field",
    summary: "Change a field on the trigger entity (allow-listed columns only).",
    tone: "warning",
    outputs: outputs({
      entity_type: "entity type",
      entity_id: "entity id",
      field: "field name",
      value: "new value",
    }),
  },
  {
    type: "set_custom_field",
    label: "Set custom field",
    summary: "Write a value to a custom field defined in Settings → Custom fields.",
    tone: "warning",
    outputs: outputs({
      entity_type: "entity type",
      entity_id: "entity id",
      field_key: "custom field key",
      value: "new value",
    }),
  },
  {
    type: "fire_webhook",
    label: "Fire webhook",
    summary: "POST to an external URL — Slack, Zapier, your own service.",
    tone: "red",
    outputs: outputs({
      url: "webhook URL",
      method: "HTTP method",
      status_code: "response status code",
      response_body: "response body (text)",
    }),
  },
  {
    type: "add_to_campaign",
    label: "Add to campaign",
    summary: "Put this run's contact into an ongoing campaign, at its first step.",
    tone: "blue",
    outputs: [],
  },
  {
    type: "move_deal_stage",
    label: "Move deal to stage",
    summary: "Move the deal to a pipeline stage, as dragging it on the board does.",
    tone: "purple",
    outputs: outputs({
      deal_id: "deal id",
      stage_name: "stage name",
      moved: "moved (false if it was already there)",
    }),
  },
  {
    type: "create_deal",
    label: "Create deal",
    summary: "Add a deal for this run's contact, in a stage you pick.",
    tone: "purple",
    outputs: outputs({
      deal_id: "new deal id",
      title: "deal title",
      value_cents: "value in cents",
    }),
  },
  {
    type: "set_deal_value",
    label: "Set deal value",
    summary: "Change the deal's value.",
    tone: "purple",
    outputs: outputs({ deal_id: "deal id", value_cents: "value in cents" }),
  },
  {
    type: "set_status",
    label: "Set contact status",
    summary: "Move this run's contact to a status — Customer, Past client…",
    tone: "green",
    outputs: outputs({
      contact_id: "contact id",
      status: "status name",
      changed: "changed (false if it already had it)",
    }),
  },
  {
    type: "ilvy_call",
    label: "Frontdesk call",
    summary:
      "Fire a Frontdesk outbound call to the trigger contact. Charged per minute at your standard Frontdesk rate.",
    tone: "pink",
    outputs: [],
  },
  {
    type: "branch",
    label: "Branch",
    summary: "If/else — run different steps based on a condition.",
    tone: "stone",
    outputs: outputs({
      passed: "condition matched (true/false)",
      ran: "sub-steps that ran",
    }),
  },
  {
    type: "delay",
    label: "Wait",
    summary: "Pause the workflow for a while, or until a time of day or a date.",
    tone: "warning",
    outputs: outputs({
      delay_seconds: "seconds waited",
      resumed_from: '"inline" or "cron"',
    }),
  },
];

export const actionOf = (type: string): Action | undefined =>
  actionTypeCatalog.find((action) => action.type === type);

/** What a step of the type leaves for later ones to read. */
export const stepOutputKeys = (type: string): readonly StepOutput[] =>
  actionOf(type)?.outputs ?? [];

/** For the choice of a step's type, in its order. */
export const ACTION_TYPE_LABELS: Readonly<Record<ActionType, string>> = {
  apply_tag: "Apply tag",
  remove_tag: "Remove tag",
  send_sms: "Send SMS",
  send_email: "Send email",
  create_task: "Create task",
  create_note: "Create note",
  update_field: "Update field",
  set_custom_field: "Set custom field",
  fire_webhook: "Fire webhook",
  ilvy_call: "Frontdesk call",
  add_to_campaign: "Add to campaign",
  move_deal_stage: "Move deal to stage",
  create_deal: "Create deal",
  set_deal_value: "Set deal value",
  set_status: "Set contact status",
  branch: "Branch (if/else)",
  delay: "Wait / delay",
};
