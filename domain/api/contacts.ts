/** What the desktop and the account service tell each other about contacts. */

/** The fields of a contact that a user fills in. Null clears one. */
export interface ContactFields {
  first_name?: string | null;
  last_name?: string | null;
  email?: string | null;
  phone?: string | null;
  phone_secondary?: string | null;
  primary_phone?: "phone" | "phone_secondary" | null;
  preferred_twilio_number_id?: string | null;
  company_id?: string | null;
  position?: string | null;
  city?: string | null;
  source?: string | null;
  notes?: string | null;
  avatar_color?: string | null;
  ilvy_briefing?: string | null;
  /** Left out, a new contact gets the default status; null gives it none. */
  status_id?: string | null;
  /** By field key; null clears a value. */
  custom_fields?: Record<string, string | null>;
}

/** A contact as it is stored. */
export interface ContactRecord {
  id: string;
  user_id: string;
  first_name: string;
  last_name: string | null;
  email: string | null;
  phone: string | null;
  phone_secondary: string | null;
  primary_phone: "phone" | "phone_secondary" | null;
  preferred_twilio_number_id: string | null;
  company_id: string | null;
  position: string | null;
  city: string | null;
  source: string | null;
  notes: string | null;
  avatar_color: string | null;
  ilvy_briefing: string | null;
  status_id: string | null;
  last_contacted_at: string | null;
  created_at: string;
  updated_at: string;
  deleted_at: string | null;
}

export interface ContactReply {
  contact: ContactRecord;
}
