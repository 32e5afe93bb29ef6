/** All types of steps as users see them: icon, summary in one line, and form. */
import {
  CircleDollarSign,
  CircleUserRound,
  Clock,
  ConciergeBell,
  Handshake,
  Mail,
  Megaphone,
  MessageCircle,
  PencilLine,
  Split,
  SquareCheckBig,
  SquarePen,
  StickyNote,
  Tag,
  Tags,
  Webhook,
  Workflow,
} from "lucide-react";
import type { ReactNode } from "react";
import type { StepConfig } from "../../../domain/api/workflows.ts";
import { type ActionType, actionOf } from "../../../domain/workflows/actions.ts";
import { FormField } from "../../ui/form.tsx";
import type { IconType } from "../../ui/icon.tsx";
import { TextInput } from "../../ui/input.tsx";
import { TILES } from "../tiles.ts";
import type { StepFormProps } from "./form-props.ts";
import { branchInWords, quoted, waitInWords } from "./in-words.ts";
import { ContactStatusPicker, DealStagePicker, OngoingCampaignPicker } from "./pickers.tsx";

interface Field {
  key: keyof StepConfig;
  label: string;
  hint?: string;
  lines?: number;
  isWide?: boolean;
}

interface StepKind {
  icon: IconType;
  /** Returns an empty value as long as the step has no settings. */
  inWords: (config: StepConfig) => string | null | undefined;
  fields?: Field[];
  more?: (props: StepFormProps) => ReactNode;
  note?: string;
}

const TAGGING: Pick<StepKind, "fields" | "note"> = {
  fields: [{ key: "tag_name", label: "Tag name", hint: "lead", isWide: true }],
  note: "Applies to the entity from the trigger (e.g. the new contact).",
};

const DEAL: Field = {
  key: "deal_id",
  label: "Deal (optional)",
  hint: "defaults to the deal this run is about",
};

const STEP_KINDS: Record<ActionType, StepKind> = {
  send_email: {
    icon: Mail,
    inWords: ({ subject }) => subject && `Send email — ${subject}`,
    fields: [
      { key: "to", label: "To (optional)", hint: "{{contact.email}} or client@example.com" },
      { key: "from_name", label: "From name (optional)", hint: "Your Name" },
      { key: "subject", label: "Subject", hint: "Follow-up from {{first_name}}", isWide: true },
      {
        key: "body_html",
        label: "Body (HTML)",
        hint: "<p>Hi {{first_name}},</p><p>...</p>",
        lines: 5,
      },
    ],
    note: 'Uses your default email account in Settings → Email. Click "+ Variable" to insert step outputs, trigger context, or entity fields.',
  },
  send_sms: {
    icon: MessageCircle,
    inWords: ({ body }) => body && `Send SMS: ${quoted(body)}`,
    fields: [
      {
        key: "to",
        label: "To (optional)",
        hint: "+14165550134 or {{entity.phone}}",
        isWide: true,
      },
      {
        key: "body",
        label: "Message body",
        hint: "Hi {{first_name}}, just checking in",
        lines: 3,
      },
    ],
    note: 'Leave "To" blank to text the contact this run is about — on a deal, task or note, that is its contact. Templates: {{first_name}}, {{entity.name}}, {{trigger.payload.X}}.',
  },
  ilvy_call: {
    icon: ConciergeBell,
    inWords: ({ playbook_key: key }) =>
      `Frontdesk call (${key ? `playbook=${key}` : "default playbook"})`,
    fields: [
      { key: "playbook_key", label: "Playbook key (optional)", hint: "sales" },
      {
        key: "contact_id",
        label: "Contact id (optional — defaults to trigger contact)",
        hint: "{{entity.id}}",
      },
    ],
    note: "Fires Frontdesk on the trigger contact (or the contact_id you specify). Pre-flight gates skip the step with a clear error in the run log.",
  },
  create_task: {
    icon: SquareCheckBig,
    inWords: ({ title }) => title && `Create task: "${title}"`,
    fields: [
      { key: "title", label: "Title", hint: "Follow up with {{first_name}}", isWide: true },
      { key: "description", label: "Description (optional)" },
    ],
    more: (props) => <DueInDays {...props} />,
    note: "Auto-links to the contact from the trigger when one exists.",
  },
  apply_tag: {
    icon: Tag,
    inWords: ({ tag_name: tag }) => tag && `Apply tag "${tag}"`,
    ...TAGGING,
  },
  set_status: {
    icon: CircleUserRound,
    inWords: ({ status, status_name: name }) =>
      name ? `Set status to "${name}"` : status && "Set contact status",
    more: ({ step, onConfig }) => <ContactStatusPicker config={step.config} onConfig={onConfig} />,
    note: 'The contact this run is about — the record itself, or the contact on a deal, task, form or message. Its timeline shows the change, and "Contact status changed" workflows run.',
  },
  create_note: {
    icon: StickyNote,
    inWords: ({ body }) => body && `Create note: ${quoted(body)}`,
    fields: [
      {
        key: "body",
        label: "Body",
        hint: "Auto-note: new lead added via {{trigger.payload.source}}",
        lines: 3,
      },
    ],
    note: "Drops on the trigger entity (contact / company / deal).",
  },
  add_to_campaign: {
    icon: Megaphone,
    inWords: ({ campaign_id, campaign_name: name }) =>
      name ? `Add to campaign "${name}"` : campaign_id && "Add to campaign",
    more: ({ step, onConfig }) => (
      <OngoingCampaignPicker config={step.config} onConfig={onConfig} />
    ),
  },
  create_deal: {
    icon: Handshake,
    inWords: ({ title, value }) => title && `Create deal "${title}"${value ? ` · ${value}` : ""}`,
    fields: [
      { key: "title", label: "Deal title", hint: "{{contact.full_name}} — new job", isWide: true },
      { key: "value", label: "Value (optional)", hint: "1200 or {{trigger.amount}}" },
    ],
    more: ({ step, onConfig }) => (
      <DealStagePicker label="Stage" optional config={step.config} onConfig={onConfig} />
    ),
    note: "Linked to this run's contact. With no stage picked, it goes in your first open stage.",
  },
  move_deal_stage: {
    icon: Workflow,
    inWords: ({ stage_id, stage_name: name }) =>
      name ? `Move deal to "${name}"` : stage_id && "Move deal to stage",
    fields: [DEAL],
    more: ({ step, onConfig }) => (
      <DealStagePicker label="Move to stage" config={step.config} onConfig={onConfig} />
    ),
    note: 'The same as dragging it on the board: a Won or Lost stage fires "Deal won" / "Deal lost" workflows too. For a run about a contact, use a Create deal step\'s output as the deal.',
  },
  set_deal_value: {
    icon: CircleDollarSign,
    inWords: ({ value }) => value && `Set deal value to ${value}`,
    fields: [{ key: "value", label: "New value", hint: "1500 or {{steps.x.output.amount}}" }, DEAL],
  },
  update_field: {
    icon: PencilLine,
    inWords: ({ entity_type, field, value }) =>
      field && `Set ${entity_type || "entity"}.${field} = ${JSON.stringify(value ?? "")}`,
    fields: [
      { key: "entity_type", label: "Entity type", hint: "contact" },
      { key: "field", label: "Field name", hint: "source" },
      { key: "value", label: "New value", hint: "auto-imported", isWide: true },
    ],
  },
  set_custom_field: {
    icon: SquarePen,
    inWords: ({ field_key: key, value }) =>
      key && `Set cf.${key.replace(/^cf\./, "")} = ${JSON.stringify(value ?? "")}`,
    fields: [
      {
        key: "entity_type",
        label: "Entity type (optional — defaults to trigger entity)",
        hint: "contact",
      },
      { key: "field_key", label: "Custom field key", hint: "loan_amount" },
      {
        key: "value",
        label: "New value",
        hint: "75000 or {{steps.x.output.amount}}",
        isWide: true,
      },
    ],
    note: "The custom field must already exist on the entity type in Settings → Custom fields. The cf. prefix on field_key is optional. Number- and select-type fields validate before save.",
  },
  remove_tag: {
    icon: Tags,
    inWords: ({ tag_name: tag }) => tag && `Remove tag "${tag}"`,
    ...TAGGING,
  },
  fire_webhook: {
    icon: Webhook,
    inWords: ({ url, method }) =>
      url && `${(method || "POST").toUpperCase()} ${url.replace(/^https?:\/\//, "")}`,
    fields: [
      { key: "url", label: "URL", hint: "https://hooks.example.com/halvery" },
      { key: "method", label: "Method", hint: "POST" },
      { key: "body", label: "Body (optional)", hint: '{ "name": "{{full_name}}" }', lines: 3 },
    ],
    note: "Body defaults to { trigger, entity }.",
  },
  delay: { icon: Clock, inWords: waitInWords },
  branch: { icon: Split, inWords: branchInWords },
};

export function stepKind(type: ActionType) {
  // A backup may contain steps of a later version.
  const known = Object.hasOwn(STEP_KINDS, type) ? type : "apply_tag";
  const { icon, ...kind } = STEP_KINDS[known];
  const action = actionOf(known);
  return { ...kind, ...action, tile: { icon, colour: TILES[action.tone] } };
}

const DueInDays = ({ step, onConfig }: StepFormProps) => (
  <FormField label="Due in days">
    <TextInput
      type="number"
      min={0}
      placeholder="3"
      value={step.config.due_in_days ?? ""}
      onChange={({ target }) =>
        onConfig({ due_in_days: target.value === "" ? undefined : Number(target.value) })
      }
    />
  </FormField>
);
