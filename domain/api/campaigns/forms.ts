/** Lead forms. Each has a public page, and whoever submits it becomes a contact. */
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
  /**
   * The key under which the answer is stored. For a hidden field, also the parameter of the link that fills it. If the
   * key is empty, the service chooses one.
   */
  key: string;
  /** The question. For a checkbox, the words to which people agree. */
  label: string;
  type: FormFieldType;
  required?: boolean;
  /** Only for "select". */
  options?: string[];
  /** What people agree to receive by ticking a "checkbox". */
  consent?: "email" | "sms" | "both";
  /** The value of a "hidden" field when the link has no parameter for it. */
  default?: string;
  text?: string;
}

export type FormFont = "system" | "serif" | "rounded" | "mono";

/** Only what differs from the default style. Colours are # and six digits. */
export interface LeadFormStyle {
  button_color?: string;
  background_color?: string;
  text_color?: string;
  font?: FormFont;
}

export interface LeadFormFields {
  /** Is shown only to the user, not on the page. */
  name: string;
  title: string;
  intro: string;
  fields: LeadFormField[];
  submit_label: string;
  success_message: string;
  /** Names of tags that the contacts get. */
  tags: string[];
  /** Creates a task for the user with each submission, due in an hour. */
  create_task: boolean;
  style: LeadFormStyle;
  /** Opens this address after a submission. If it is empty, `success_message` is shown. */
  redirect_url: string;
  /** The status of new contacts. Empty for the account's default. */
  status_id: string;
  /** Also gives this status to people who are contacts already. */
  status_existing: boolean;
}

export interface LeadForm extends LeadFormFields {
  id: string;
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
  /** The campaign whose link led to the form. */
  source_campaign_name: string | null;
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

/** A form shows its newest submissions, up to this number. */
export const MAX_SUBMISSIONS = 500;

export interface SubmissionsReply {
  form: LeadForm;
  submissions: FormSubmission[];
}

/** The parts of a form that a preview needs. */
export type FormDraft = Pick<
  LeadFormFields,
  "title" | "intro" | "fields" | "submit_label" | "style"
>;

export interface FormPreview {
  /** A complete page. It loads nothing but the logo of the shop. */
  html: string;
}

/** The event data that workflows and webhooks get about a submission. */
export interface SubmissionEvent extends FormSubmission {
  form_id: string;
  form_name: string;
  email: string | null;
  phone: string | null;
  is_new: boolean;
  source_campaign_id: string | null;
}
