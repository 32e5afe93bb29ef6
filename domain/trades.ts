/** What each trade starts with: its tags, deal stages, contact statuses and further pipelines. */

export interface Trade {
  /** As a list offers it. */
  label: string;
  tags: string[];
  stages: string[];
  statuses: string[];
  /** Pipelines for a second kind of work, by name. */
  pipelines?: Record<string, string[]>;
}

export type TradeId = keyof typeof TRADES;

export const TRADES = {
  real_estate: {
    label: "Real estate",
    tags: ["Buyer", "Seller", "Investor", "Renter", "Past Client", "Lead", "Hot", "Warm", "Cold"],
    stages: [
      "New Lead",
      "Initial Contact",
      "Showing/Meeting",
      "Offer",
      "Negotiating",
      "Closing",
      "Won",
      "Lost",
    ],
    statuses: ["New lead", "Looking", "Under contract", "Past client"],
    pipelines: {
      Buyers: ["New Lead", "Showing", "Offer", "Under Contract", "Closed", "Lost"],
      Sellers: ["New Lead", "Listing Appointment", "Listed", "Under Contract", "Sold", "Lost"],
    },
  },
  mortgage: {
    label: "Mortgages",
    tags: [
      "Pre-qualified",
      "Application",
      "Conditional",
      "Approved",
      "Funded",
      "Past Client",
      "Referral Source",
    ],
    stages: [
      "Inquiry",
      "Pre-qualification",
      "Application",
      "Conditional Approval",
      "Final Approval",
      "Funded",
      "Lost",
    ],
    statuses: ["Inquiry", "Applying", "Funded", "Past client"],
  },
  freelance: {
    label: "Freelance",
    tags: ["Prospect", "Client", "Past Client", "Referral Source", "High Priority"],
    stages: ["Lead", "Discovery Call", "Proposal", "Negotiating", "Won", "Lost"],
    statuses: ["Lead", "Client", "Past client"],
  },
  consultant: {
    label: "Consulting",
    tags: ["Prospect", "Client", "Past Client", "Referral Source", "High Priority"],
    stages: ["Lead", "Discovery Call", "Proposal", "Negotiating", "Engaged", "Lost"],
    statuses: ["Lead", "Client", "Past client"],
  },
  sales: {
    label: "Sales",
    tags: ["Cold", "Warm", "Hot", "Customer", "Churned", "Referral"],
    stages: ["Prospect", "Contacted", "Qualified", "Demo", "Proposal", "Closed Won", "Closed Lost"],
    statuses: ["Prospect", "Customer", "Former customer"],
  },
  coach: {
    label: "Coaching",
    tags: ["Prospect", "Client", "Past Client", "Referral", "High Priority"],
    stages: ["Inquiry", "Discovery Call", "Application", "Booked", "Not a fit"],
    statuses: ["Inquiry", "Client", "Past client"],
  },
  saas: {
    label: "Software",
    tags: ["Lead", "Trial", "Customer", "Churned", "High Priority"],
    stages: ["Lead", "Trial", "Activated", "Negotiating", "Paying", "Churned"],
    statuses: ["Lead", "On trial", "Customer", "Former customer"],
  },
  other: {
    label: "Something else",
    tags: ["Lead", "Client", "Past Client", "High Priority"],
    stages: ["New", "In Progress", "Won", "Lost"],
    statuses: ["Lead", "Customer", "Past customer"],
  },
} satisfies Record<string, Trade>;

/** An unknown trade is "other". */
export function tradeOf(id: string | null | undefined): Trade {
  return Object.hasOwn(TRADES, id ?? "") ? TRADES[id as TradeId] : TRADES.other;
}

const STAGE_COLORS = ["#94A3B8", "#0EA5E9", "#6366F1", "#A855F7", "#F59E0B", "#EC4899"];
const WON = "#10B981";
const LOST = "#EF4444";

export interface StagePlan {
  name: string;
  color: string;
  is_won: 0 | 1;
  is_lost: 0 | 1;
}

/** A list of stages as it is set up: the last but one wins a deal, the last loses it. */
export function planStages(names: string[]): StagePlan[] {
  return names.map((name, i) => {
    const is_won = i === names.length - 2 ? 1 : 0;
    const is_lost = i === names.length - 1 ? 1 : 0;
    const color = is_won ? WON : is_lost ? LOST : (STAGE_COLORS[i % STAGE_COLORS.length] as string);
    return { name, color, is_won, is_lost };
  });
}
