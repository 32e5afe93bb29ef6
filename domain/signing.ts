/** The kinds of fields on documents for signing. */

export interface SigningFieldKind {
  label: string;
  /** The size of a new field, as fractions of the page. */
  w: number;
  h: number;
  /** Whether the sender can fill it in before sending. */
  beforeSending?: true;
  /** Whether the user writes a question for it. */
  asks?: true;
  /** Whether the signer can leave it empty. */
  optional?: true;
}

const question = { beforeSending: true, asks: true, optional: true } as const;

/** In the order of the buttons that add them. */
export const SIGNING_FIELDS = {
  signature: { label: "Signature", w: 0.28, h: 0.05 },
  initials: { label: "Initials", w: 0.08, h: 0.04, optional: true },
  name: { label: "Name", w: 0.28, h: 0.025, beforeSending: true },
  date: { label: "Date", w: 0.18, h: 0.025, beforeSending: true },
  text: { label: "Text", w: 0.3, h: 0.025, ...question },
  checkbox: { label: "Checkbox", w: 0.025, h: 0.02, ...question },
  answer_date: { label: "Date they enter", w: 0.18, h: 0.025, ...question },
  long_text: { label: "Long answer", w: 0.45, h: 0.08, ...question },
  choice: { label: "Choice", w: 0.25, h: 0.025, ...question },
} satisfies Record<string, SigningFieldKind>;

export type SigningFieldType = keyof typeof SIGNING_FIELDS;

/** Gives all types the same return type, so that optional properties can be read. */
export const signingFieldKind = (type: SigningFieldType): SigningFieldKind => SIGNING_FIELDS[type];

/** The role of fields that the sender fills in. They are printed before anybody signs. */
export const BEFORE_SENDING_ROLE = "_before_sending";

export const MAX_PDF_BYTES = 10 * 1024 * 1024;
export const MAX_PDF_PAGES = 500;

/** In the order of the signers. */
export const SIGNER_COLORS = [
  "#d97706",
  "#2563eb",
  "#16a34a",
  "#9333ea",
  "#db2777",
  "#0891b2",
  "#65a30d",
  "#ea580c",
  "#4f46e5",
  "#0d9488",
] as const;
