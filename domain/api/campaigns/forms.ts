/** Forms with a public page of their own, by which strangers become contacts. */
import type { Reach } from "../calendar.ts";

export const FORM_FIELD_TYPES = [
  "text",
  "email",
  "phone",
  "address",
  "select",
  "textarea",
  "date",
  "checkbox",
  "hidden",
  "section",
] as const;

export type FormFieldType = (typeof FORM_FIELD_TYPES)[number];

export interface LeadFormField {
  /** Under which its answer is stored; of a hidden one also the name of the link's parameter. Empty: the service gives one. */
  key: string;
  /** The question; of a tick box the words that are agreed to. */
  label: string;
  type: FormFieldType;
  required?: boolean;
  /** Of a "select". */
  options?: string[];
  /** What ticking a "checkbox" agrees to. */
  consent?: "email" | "sms" | "both";
  /** Of a "hidden" one, when the link says nothing. */
  default?: string;
  /** Of a "section". */
  text?: string;
}

export type FormFont = "system" | "serif" | "rounded" | "mono";

/** Only what differs from the usual look. Colours are # and six digits. */
export interface LeadFormStyle {
  button_color?: string;
  background_color?: string;
  text_color?: string;
  font?: FormFont;
}

export interface LeadFormFields {
  /** Only the user sees it. */
  name: string;
  title: string;
  intro: string;
  fields: LeadFormField[];
  submit_label: string;
  success_message: string;
  /** By their names. */
  tags: string[];
  /** For the user, due in an hour. */
  create_task: boolean;
  style: LeadFormStyle;
  /** Where people are sent afterwards; empty for the message. */
  redirect_url: string;
  /** Of new contacts; empty for the account's default. */
  status_id: string;
  /** Also of those that are contacts already. */
  status_existing: boolean;
}

export interface LeadForm extends LeadFormFields {
  id: string;
  /** Its public page. */
  url: string;
  reach: Reach;
  updated_at: string;
}

export interface LeadFormRow extends LeadForm {
  submissions: number;
}

export interface FormSubmission {
  id: string;
  /** Null once the contact is gone. */
  contact_id: string | null;
  contact_name: string | null;
  created_at: string;
  /** Of the campaign whose link brought them. */
  source_campaign_name: string | null;
  /** By field key. */
  data: Record<string, string>;
}

export interface FormTemplate {
  id: string;
  name: string;
  description: string;
}

export interface FormsReply {
  forms: LeadFormRow[];
}

export interface FormReply {
  form: LeadForm;
}

export interface FormTemplatesReply {
  templates: FormTemplate[];
}

/** The latest ones. */
export const MOST_SUBMISSIONS = 500;

export interface SubmissionsReply {
  form: LeadForm;
  submissions: FormSubmission[];
}

/** What its page shows. */
export type FormDraft = Pick<
  LeadFormFields,
  "title" | "intro" | "fields" | "submit_label" | "style"
>;

export interface FormPreview {
  /** A whole page that loads nothing but the shop's logo. */
  html: string;
}

/** What a submission tells workflows and webhooks. */
export interface FormTold extends FormSubmission {
  form_id: string;
  form_name: string;
  email: string | null;
  phone: string | null;
  /** The contact is new. */
  is_new: boolean;
  source_campaign_id: string | null;
}
