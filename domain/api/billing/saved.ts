/** What is kept for further invoices and quotes: items that are billed again and again, and how customers are billed. */

export interface SavedItem {
  id: string;
  name: string;
  description: string | null;
  base_currency: string;
  /** In `base_currency`, as decimal text. */
  unit_price: string;
  /** Percent. It decides which taxes of a document a line with this item gets. */
  default_tax_rate: string | null;
  /** The item's own prices, which go before any that was converted. */
  prices: { currency: string; unit_price: string }[];
}

export interface SavedItemBody extends Omit<SavedItem, "id" | "prices"> {
  /** By currency. */
  prices: Record<string, string>;
}

export interface SavedItemReply {
  item: SavedItem;
}

export interface SavedItemsReply {
  items: SavedItem[];
}

/** Of one contact or company. */
export interface BillingProfile {
  id: string;
  contact_id: string | null;
  company_id: string | null;
  currency: string;
  /** 0 is due on receipt. */
  payment_terms_days: number;
  billing_email: string | null;
  billing_address: string | null;
  tax_id: string | null;
  /** Their documents keep their taxes, and charge none. */
  tax_exempt: boolean;
}

export type BillingProfileBody = Partial<Omit<BillingProfile, "id">>;

export interface BillingProfileQuery {
  contact_id?: string;
  company_id?: string;
}

export interface BillingProfileReply {
  profile: BillingProfile;
}

export interface BillingProfilesReply {
  profiles: BillingProfile[];
  /** That of the contact or company asked for. */
  profile: BillingProfile | null;
}
