/** What the desktop and the account service tell each other about phone numbers. */

/** One of the user's own numbers. Flags are 0 and 1. */
export interface TwilioNumber {
  id: string;
  user_id: string;
  phone_number: string;
  label: string | null;
  /** Texts go out from it unless another is chosen. */
  is_default: 0 | 1;
  position: number;
  voice_enabled: 0 | 1;
  voice_default: 0 | 1;
  ilvy_answers_inbound: 0 | 1;
  voicemail_greeting_text: string | null;
  voicemail_greeting_url: string | null;
  /** The receptionist holds it. */
  frontdesk_managed: 0 | 1;
  created_at: string;
  updated_at: string;
}
