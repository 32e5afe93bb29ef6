/** Items that are billed again and again, and how each customer is billed. */

export interface SavedItem {
  id: string;
  name: string;
  description: string | null;
  base_currency: string;
  /** Decimal text in `base_currency`. */
  unit_price: string;
  /** Percent. Decides which taxes of a document apply to a line with this item. */
  default_tax_rate: string | null;
  /** Fixed prices in other currencies. They replace the converted price. */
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

export interface BillingProfile {
  id: string;
  contact_id: string | null;
  company_id: string | null;
  currency: string;
  /** 0 means due on receipt. */
  payment_terms_days: number;
  billing_email: string | null;
  billing_address: string | null;
  tax_id: string | null;
  /** Documents for this customer keep their taxes, but charge none. */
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
  profile: BillingProfile | null;
}
