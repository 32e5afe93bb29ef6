/**
 * The content of a printed invoice, quote, credit note or receipt. The window, the public page and the PDF draw the
 * same content.
 */

export interface Paper {
  /** "Invoice", "Quote", … */
  kind: string;
  /** "INV-0087". Null on a draft. */
  number: string | null;
  shop: PaperShop;
  /** The customer's name, then the lines of their address. */
  customer: string[];
  /** "Issued", "Due" and so on. The last one is emphasised. */
  dates: PaperFact[];
  lines: PaperLine[];
  /** From the subtotal down to what is due. */
  sums: PaperSum[];
  /** Notes, "How to pay" and "Terms", in this order. */
  remarks: { title?: string; text: string }[];
  /** Tax numbers and the like, printed small at the end. */
  footnotes: string[];
  /** "Draft" or "Void", printed across the paper. */
  mark?: string;
  size: "Letter" | "A4";
  /** The language of the text, such as `en`. */
  language: string;
}

interface PaperShop {
  name: string;
  /** Lines with the address, phone number and email address, at the top right. */
  contact: string[];
  /** PNG, JPEG or WebP. */
  logo?: Uint8Array;
}

interface PaperFact {
  label: string;
  value: string;
}

export interface PaperLine {
  name: string;
  /** Details in small letters. Taxes and discount follow them: "Taxed: HST", "Discount 5%". */
  about: string | null;
  taxed?: string | null;
  discount?: string | null;
  /** Missing for a charge, which has only an amount. */
  quantity?: string;
  rate?: string;
  amount: string;
}

/** Returns "6 × 149.00" for narrow screens without columns. Returns null if the amount alone says the same. */
export const quantityLabel = ({ quantity = "1", rate, discount }: PaperLine): string | null =>
  quantity === "1" && !discount ? null : `${quantity} × ${rate}`;

export interface PaperSum {
  label: string;
  /** Includes the currency. */
  amount: string;
  /** The total has a line under it. The amount due is bold. */
  weight?: "total" | "due";
}

/** Time zones where people print on Letter paper. */
const LETTER =
  /^(US|Canada|Mexico|Chile)\/|^America\/(?!Argentina|Asuncion|Bahia$|Belem|Buenos|Cuiaba|Fortaleza|Guayaquil|La_Paz|Lima|Manaus|Montevideo|Recife|Sao_Paulo)|^Pacific\/Honolulu$|^Asia\/Manila$/;

export const paperSizeAt = (zone: string): Paper["size"] => (LETTER.test(zone) ? "Letter" : "A4");
