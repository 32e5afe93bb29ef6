/** Templates for new workflows. The user reviews them in the editor before anything is stored. */
import type { WorkflowDefinition } from "../api/workflows.ts";

export interface WorkflowTemplate {
  id: string;
  name: string;
  tagline: string;
  description: string;
  definition: Omit<WorkflowDefinition, "is_active" | "trigger_event"> & { trigger_event?: string };
}

export const WORKFLOW_TEMPLATES: readonly WorkflowTemplate[] = [
  {
    id: "tag-leads-with-source",
    name: 'Tag contacts with a source as "lead"',
    tagline: "Auto-tag any new contact whose source field is filled in",
    description:
      "Fires when a contact is created with the source field set (Zapier, FB Lead Ads, inbound webhook, manual entry). NOTE: bulk imports skip workflow triggers (they batch-insert for speed) — this only fires on one-at-a-time creates.",
    definition: {
      name: 'Tag contacts with source as "lead"',
      description: "Tag any new contact that has a source filled in.",
      trigger_type: "entity_event",
      trigger_event: "contact.created",
      condition: { all: [{ field: "entity.source", op: "is_set" }] },
      steps: [{ type: "apply_tag", config: { tag_name: "lead" } }],
    },
  },
  {
    id: "sms-autoreply",
    name: "SMS auto-reply to known contacts",
    tagline: "Reply to known contacts' inbound SMS — not spam / wrong numbers",
    description:
      "When an SMS arrives from a contact you already have, replies acknowledging it. Only fires when the inbound number matches a contact. ⚠ LOOP WARNING: if the sender's phone also auto-replies, the two answer each other — each ~1¢ — until Halvery stops after 5 replies a day. Test carefully. sms.received fires on poll, so reply isn't instant.",
    definition: {
      name: "Auto-reply to inbound SMS from known contacts",
      description: "Acknowledges inbound SMS — only from contacts you already have.",
      trigger_type: "entity_event",
      trigger_event: "sms.received",
      condition: { all: [{ field: "trigger.payload.contact_id", op: "is_set" }] },
      steps: [
        {
          type: "send_sms",
          config: { body: "Thanks {{first_name}}, got your message — I'll follow up shortly." },
        },
      ],
    },
  },
  {
    id: "welcome-email",
    name: "Welcome email to new contacts",
    tagline: "Send a welcome email the moment a new contact is added",
    description:
      "Fires on every contact.created. Sends a personalized welcome email using your default email account. Only runs if the contact has an email address.",
    definition: {
      name: "Welcome new contacts",
      description: "Personalized welcome email for every new contact (when they have an email).",
      trigger_type: "entity_event",
      trigger_event: "contact.created",
      condition: { all: [{ field: "entity.email", op: "is_set" }] },
      steps: [
        {
          type: "send_email",
          config: {
            to: "{{entity.email}}",
            subject: "Welcome, {{first_name}}",
            body_html:
              "<p>Hi {{first_name}},</p><p>Thanks for connecting — I look forward to working with you.</p><p>Talk soon.</p>",
          },
        },
      ],
    },
  },
  {
    id: "deal-won-notify",
    name: "Notify me when I move a deal to Won",
    tagline: "Email yourself the moment a deal lands in a Won stage",
    description:
      "Fires when YOU move a deal to a stage marked \"won\" in Settings → Pipeline. Deals don't auto-advance — this is a notifier for your own action. Condition uses the stage's `is_won` flag so it works regardless of the stage name.",
    definition: {
      name: "Deal moved to Won → email me",
      description: "Email notification whenever a deal lands in a stage flagged is_won.",
      trigger_type: "entity_event",
      trigger_event: "deal.stage_changed",
      condition: { all: [{ field: "trigger.payload.is_won", op: "equals", value: true }] },
      steps: [
        {
          type: "send_email",
          config: {
            to: "CHANGE-ME@example.com",
            subject: "Deal won: {{entity.title}}",
            body_html:
              '<p>Deal "<strong>{{entity.title}}</strong>" just moved to {{trigger.payload.to_stage_name}}.</p><p>Amount: {{entity.amount}}</p>',
          },
        },
      ],
    },
  },
  {
    id: "inbound-call-followup",
    name: "Follow-up task after inbound call from a known contact",
    tagline: 'Auto-create a "call back" task whenever a known contact calls you',
    description:
      "Inbound call ends and the caller matches an existing contact → creates a follow-up task linked to them. Skips unknown numbers (no contact = empty name on the task). Fires on missed calls too — usually what you want.",
    definition: {
      name: "Inbound call from known contact → follow-up task",
      description: 'Creates a "call back" task whenever a known contact calls.',
      trigger_type: "entity_event",
      trigger_event: "call.completed",
      condition: {
        all: [
          { field: "trigger.payload.direction", op: "equals", value: "inbound" },
          { field: "trigger.payload.contact_id", op: "is_set" },
        ],
      },
      steps: [
        {
          type: "create_task",
          config: {
            title: "Call back {{first_name}}",
            description: "They called — follow up.",
            due_in_days: 1,
          },
        },
      ],
    },
  },
  {
    id: "daily-digest-webhook",
    name: "Daily 9 AM digest webhook",
    tagline: "Ping a webhook every weekday morning — Slack, Zapier, anywhere",
    description:
      "Fires every weekday at 9:00 in your local timezone and POSTs to a URL of your choice.",
    definition: {
      name: "Daily 9 AM webhook",
      description: "POSTs to a webhook every weekday at 9:00 AM local time.",
      trigger_type: "scheduled",
      trigger_config: {
        recurrence: "weekly",
        days_of_week: [1, 2, 3, 4, 5],
        time_of_day: "09:00",
      },
      condition: null,
      steps: [
        {
          type: "fire_webhook",
          config: { url: "https://CHANGE-ME.example.com/webhook", method: "POST" },
        },
      ],
    },
  },
];
