/**
 * Every code by which the account service refuses, with the status it goes out under. Screens decide by the code
 * and show the message; a new reason to refuse gets its line here.
 */
export const REFUSALS = {
  INVALID_BODY: 400,
  INVALID_JSON: 400,
  INVALID_QUERY: 400,
  UNAUTHORIZED: 401,
  FORBIDDEN: 403,
  NOT_FOUND: 404,
  CONFLICT: 409,
  DRAFT_GONE: 404,
  /** Somebody else has changed the same fields; `present` has what stands there now. */
  CHANGED: 409,
  BODY_TOO_LARGE: 413,
  RATE_LIMITED: 429,
  INTERNAL: 500,
  STORAGE_FULL: 507,
  /** It has reached the size that whoever runs the service has set. */
  ACCOUNT_FULL: 507,
  FILES_FULL: 409,
  RECORDS_UNAVAILABLE: 503,
  SQL_REFUSED: 400,
  /** It took too long or too much memory, and would again. */
  STOPPED: 422,
  /** Whoever runs the service has stopped what the account sends. */
  SUSPENDED: 409,
  DEAL_STAGE_IN_USE: 409,
  /** Voiding it needs a second yes. */
  INVOICE_HAS_PAYMENTS: 409,
  /** The published list of exchange rates can't be reached, or lacks a currency. */
  RATES_UNAVAILABLE: 502,
  EMAIL_TAKEN: 409,
  EMAIL_NOT_VERIFIED: 403,
  /** There is no mailbox to send from or to read. */
  EMAIL_NOT_CONFIGURED: 409,
  /** The mail server of the user's mailbox can't be reached, or refuses. */
  MAILBOX_FAILED: 502,
  GOOGLE_NEEDS_CODE: 409,
  GOOGLE_UNCONFIRMED: 409,
  GOOGLE_FAILED: 502,
  /** The connection to Google Calendar has ended, and the user has to sign in anew. */
  GOOGLE_SIGNED_OUT: 409,
  ZOOM_FAILED: 502,
  MICROSOFT_FAILED: 502,
  /** The sign-in with Microsoft has ended, and the user has to sign in anew. */
  MICROSOFT_SIGNED_OUT: 409,
  /** Stripe said no, in its own words, and nothing has happened there. */
  STRIPE_REFUSED: 409,
  /** Nobody knows whether Stripe has done it. */
  STRIPE_FAILED: 502,
  STRIPE_NOT_CONNECTED: 409,
  /** Resend said no, in its own words, and nothing has gone out. */
  RESEND_REFUSED: 409,
  /** Resend can't be reached, or wants to be asked later. */
  RESEND_FAILED: 502,
  RESEND_NOT_CONNECTED: 409,
  INVALID_CREDENTIALS: 401,
  LINK_EXPIRED: 410,
  MAIL_NOT_SENT: 502,
  /** Nobody answers at the address that a webhook goes to. */
  WEBHOOK_FAILED: 502,
  /** What was handed over may have arrived: the only refusal after which trying again could do it twice. */
  MAYBE_SENT: 502,
  MFA_REQUIRED: 401,
  WRONG_CODE: 401,
  /** The user's Twilio account has nothing left to send with. */
  INSUFFICIENT_CREDIT: 402,
  /** Screens tell it by its status alone, so nothing else about a text may go out under 403. */
  CONTACT_OPTED_OUT: 403,
  INTERNATIONAL_NOT_SUPPORTED: 400,
  /** There is no number yet that texts could go out from. */
  NO_PHONE_NUMBER: 409,
  TWILIO_NOT_CONNECTED: 409,
  TWILIO_LOGIN_REFUSED: 400,
  /** Twilio said no, in its own words. */
  TWILIO_REFUSED: 400,
  TWILIO_UNREACHABLE: 502,
  NO_PHONE_ON_CONTACT: 400,
  /** No number takes calls yet. */
  VOICE_NOT_SET_UP: 409,
  /** ElevenLabs said no, in its own words. */
  ELEVENLABS_REFUSED: 409,
  ELEVENLABS_FAILED: 502,
  ELEVENLABS_NOT_CONNECTED: 409,
  /** ElevenLabs still prepares it. */
  RECORDING_NOT_READY: 409,
  NO_RECORDING: 404,
  /** The language model can't be reached, or says nothing that can be used. */
  MODEL_FAILED: 502,
  /** What was sealed can't be opened: the service's key is gone. */
  KEY_LOST: 409,
  WRONG_PASSWORD: 401,
} as const;

/** Failures without a reply that say more than that the service can't be reached. */
export const MAYBE_DONE =
  "Halvery got no answer, and may have saved this all the same. Try again: nothing is saved twice.";
export const UNTRUSTED =
  "Halvery can't reach your account, because this computer doesn't trust the certificate of its service.";

export type RefusalCode = keyof typeof REFUSALS;

/** What the service answers when it refuses. */
export interface RefusalBody {
  error: RefusalCode;
  message: string;
}
