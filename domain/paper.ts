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

interface PaperShop {
  name: string;
  /** Address, phone, e-mail: each one line, at the top right. */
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
  /** Details, in small letters. Taxes and discount follow them: "Taxed: HST", "Discount 5%". */
  about: string | null;
  taxed?: string | null;
  discount?: string | null;
  /** A charge has an amount alone, and its taxes stand behind its name. */
  quantity?: string;
  rate?: string;
  amount: string;
}

/** "6 × 149.00", where there is no room for columns. One without a discount costs what the line comes to. */
export const timesOf = ({ quantity = "1", rate, discount }: PaperLine): string | null =>
  quantity === "1" && !discount ? null : `${quantity} × ${rate}`;

export interface PaperSum {
  label: string;
  /** With its currency. */
  amount: string;
  /** The total has a rule under it; what is due is strong. */
  weight?: "total" | "due";
}

/** Time zones of places where people print on Letter. */
const LETTER =
  /^(US|Canada|Mexico|Chile)\/|^America\/(?!Argentina|Asuncion|Bahia$|Belem|Buenos|Cuiaba|Fortaleza|Guayaquil|La_Paz|Lima|Manaus|Montevideo|Recife|Sao_Paulo)|^Pacific\/Honolulu$|^Asia\/Manila$/;

export const paperSizeAt = (zone: string): Paper["size"] => (LETTER.test(zone) ? "Letter" : "A4");
