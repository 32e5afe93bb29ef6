/**
 * All codes with which the account service refuses a request, and their HTTP status. Screens check the code and show
 * the message.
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
  /** Somebody else has changed the same fields. `present` has the stored values. */
  CHANGED: 409,
  BODY_TOO_LARGE: 413,
  RATE_LIMITED: 429,
  INTERNAL: 500,
  STORAGE_FULL: 507,
  /** The account has reached the size that the operator of the service allows. */
  ACCOUNT_FULL: 507,
  RECORDS_UNAVAILABLE: 503,
  SQL_REFUSED: 400,
  /** The work took too long or too much memory. Another try would fail too. */
  STOPPED: 422,
  /** The operator of the service has stopped the account's messages. */
  SUSPENDED: 409,
  DEAL_STAGE_IN_USE: 409,
  /** The user has to confirm that the invoice is voided. */
  INVOICE_HAS_PAYMENTS: 409,
  /** The list of exchange rates can't be reached, or has no rate for a currency. */
  RATES_UNAVAILABLE: 502,
  EMAIL_TAKEN: 409,
  EMAIL_NOT_VERIFIED: 403,
  /** No mailbox is connected. */
  EMAIL_NOT_CONFIGURED: 409,
  /** The mail server of the user's mailbox can't be reached, or refuses. */
  MAILBOX_FAILED: 502,
  GOOGLE_NEEDS_CODE: 409,
  GOOGLE_UNCONFIRMED: 409,
  GOOGLE_FAILED: 502,
  /** The user has to sign in to Google Calendar again. */
  GOOGLE_SIGNED_OUT: 409,
  ZOOM_FAILED: 502,
  MICROSOFT_FAILED: 502,
  /** The user has to sign in with Microsoft again. */
  MICROSOFT_SIGNED_OUT: 409,
  /** Stripe refused the request and did nothing. The message is Stripe's. */
  STRIPE_REFUSED: 409,
  /** It is unknown whether Stripe has done what was requested. */
  STRIPE_FAILED: 502,
  STRIPE_NOT_CONNECTED: 409,
  /** Resend refused the request and sent nothing. The message is Resend's. */
  RESEND_REFUSED: 409,
  /** Resend can't be reached, or limits the number of requests. */
  RESEND_FAILED: 502,
  RESEND_NOT_CONNECTED: 409,
  INVALID_CREDENTIALS: 401,
  LINK_EXPIRED: 410,
  MAIL_NOT_SENT: 502,
  /** No server answers at the address of the webhook. */
  WEBHOOK_FAILED: 502,
  /** The message may have arrived. This is the only refusal after which a second try could send it twice. */
  MAYBE_SENT: 502,
  MFA_REQUIRED: 401,
  WRONG_CODE: 401,
  /** The user's Twilio account has no credit left. */
  INSUFFICIENT_CREDIT: 402,
  /** Screens recognise it by the status alone, so no other refusal of a text may use 403. */
  CONTACT_OPTED_OUT: 403,
  INTERNATIONAL_NOT_SUPPORTED: 400,
  /** The account has no number that can send texts. */
  NO_PHONE_NUMBER: 409,
  TWILIO_NOT_CONNECTED: 409,
  TWILIO_LOGIN_REFUSED: 400,
  /** The message is Twilio's. */
  TWILIO_REFUSED: 400,
  TWILIO_UNREACHABLE: 502,
  NO_PHONE_ON_CONTACT: 400,
  /** The account has no number for calls. */
  VOICE_NOT_SET_UP: 409,
  /** The message is ElevenLabs'. */
  ELEVENLABS_REFUSED: 409,
  ELEVENLABS_FAILED: 502,
  ELEVENLABS_NOT_CONNECTED: 409,
  /** ElevenLabs is still preparing the recording. */
  RECORDING_NOT_READY: 409,
  NO_RECORDING: 404,
  /** The language model can't be reached, or its reply can't be used. */
  MODEL_FAILED: 502,
  /** The service can't decrypt a stored secret, because its key is lost. */
  KEY_LOST: 409,
  WRONG_PASSWORD: 401,
} as const;

/** Messages for requests that got no reply, when more is known than that the service can't be reached. */
export const MAYBE_SAVED =
  "Halvery got no answer, and may have saved this all the same. Try again: nothing is saved twice.";
export const UNTRUSTED_CERTIFICATE =
  "Halvery can't reach your account, because this computer doesn't trust the certificate of its service.";

export type RefusalCode = keyof typeof REFUSALS;

/** The body of the response when the service refuses a request. */
export interface RefusalBody {
  error: RefusalCode;
  message: string;
}
