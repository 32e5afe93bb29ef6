/**
 * What stands on an invoice, a quote, a credit note or a receipt: words and figures as they are read. The page in the
 * window, the page behind a link and the PDF draw the same.
 */

export interface Paper {
  /** "Invoice", "Quote", … */
  kind: string;
  /** "INV-0087"; nothing on a draft. */
  number: string | null;
  shop: PaperShop;
  /** The customer's name, then their address, line by line. */
  customer: string[];
  /** "Issued", "Due", …; the last one stands out. */
  dates: PaperFact[];
  lines: PaperLine[];
  /** From the subtotal down to what is due. */
  sums: PaperSum[];
  /** Notes, "How to pay", "Terms", in their order. */
  remarks: { title?: string; text: string }[];
  /** Tax numbers and the like, small, at the end. */
  footnotes: string[];
  /** Across a paper that holds no more, or not yet: "Draft", "Void". */
  mark?: string;
  /** "Letter" where that is the usual size, else "A4". */
  size: "Letter" | "A4";
  /** Of its words, `en` for one. */
  language: string;
}

export interface PaperShop {
  name: string;
  /** Address, phone, e-mail: each one line, at the top right. */
  contact: string[];
  /** PNG, JPEG or WebP. */
  logo?: Uint8Array;
}

export interface PaperFact {
  label: string;
  value: string;
}

export interface PaperLine {
  name: string;
  /** What is said of it in small letters: details, taxes, discounts. */
  about: string | null;
  /** A charge has an amount alone. */
  quantity?: string;
  rate?: string;
  amount: string;
}

export interface PaperSum {
  label: string;
  /** With its currency. */
  amount: string;
  /** The total has a rule under it; what is due is strong. */
  weight?: "total" | "due";
}

/** Where people print on Letter. */
const LETTER = ["CA", "CL", "CO", "CR", "DO", "GT", "MX", "NI", "PA", "PH", "PR", "SV", "US", "VE"];

export const paperSize = (country: string | null | undefined): Paper["size"] =>
  LETTER.includes(country?.toUpperCase() ?? "") ? "Letter" : "A4";
