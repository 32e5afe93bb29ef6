/** The tags, deal stages, contact statuses and additional pipelines with which each trade starts. */
import { foldText, foldWords } from "./text.ts";

export interface Trade {
  label: string;
  /** Words that people use for their trade, separated by commas. The beginning of a word is enough. */
  words: string;
  tags: string[];
  stages: string[];
  statuses: string[];
  /** Additional pipelines with their stages. */
  pipelines?: Record<string, string[]>;
}

export type TradeId = keyof typeof TRADES;

export const TRADES = {
  real_estate: {
    label: "Real estate",
    words: "real estate, realtor, realty, property, letting",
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
    words: "mortgage, lend, loan",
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
    words: "freelanc, agency, design, writ, copywrit, illustrat, translat, studio",
    tags: ["Prospect", "Client", "Past Client", "Referral Source", "High Priority"],
    stages: ["Lead", "Discovery Call", "Proposal", "Negotiating", "Won", "Lost"],
    statuses: ["Lead", "Client", "Past client"],
  },
  consultant: {
    label: "Consulting",
    words: "consult, marketing, advis",
    tags: ["Prospect", "Client", "Past Client", "Referral Source", "High Priority"],
    stages: ["Lead", "Discovery Call", "Proposal", "Negotiating", "Engaged", "Lost"],
    statuses: ["Lead", "Client", "Past client"],
  },
  sales: {
    label: "Sales",
    words: "sales, sdr, wholesale, distribut",
    tags: ["Cold", "Warm", "Hot", "Customer", "Churned", "Referral"],
    stages: ["Prospect", "Contacted", "Qualified", "Demo", "Proposal", "Closed Won", "Closed Lost"],
    statuses: ["Prospect", "Customer", "Former customer"],
  },
  coach: {
    label: "Coaching",
    words: "coach, creator, mentor, tutor, train",
    tags: ["Prospect", "Client", "Past Client", "Referral", "High Priority"],
    stages: ["Inquiry", "Discovery Call", "Application", "Booked", "Not a fit"],
    statuses: ["Inquiry", "Client", "Past client"],
  },
  saas: {
    label: "Software",
    words: "saas, software, app, apps, indie, startup, develop",
    tags: ["Lead", "Trial", "Customer", "Churned", "High Priority"],
    stages: ["Lead", "Trial", "Activated", "Negotiating", "Paying", "Churned"],
    statuses: ["Lead", "On trial", "Customer", "Former customer"],
  },
  home_services: {
    label: "Home services",
    words:
      "roof, plumb, electric, hvac, landscap, garden, lawn, clean, paint, handyman, carpent, contractor, construct, build, remodel, renovat, solar, floor, locksmith",
    tags: ["New Customer", "Repeat Customer", "Estimate Sent", "Urgent", "Referral"],
    stages: ["New Request", "Site Visit", "Quote Sent", "Scheduled", "Job Done", "Lost"],
    statuses: ["New request", "Customer", "Past customer"],
  },
  insurance: {
    label: "Property and life insurance",
    words: "insur, underwrit",
    tags: ["Home", "Auto", "Life", "Business", "Renewal Due", "Referral Source"],
    stages: ["New Lead", "Needs Review", "Quoted", "Application", "Policy Bound", "Lost"],
    statuses: ["Lead", "Policyholder", "Former policyholder"],
  },
  health_beauty: {
    label: "Health and beauty",
    words:
      "salon, spa, hair, barber, beauty, nail, massage, dent, clinic, therap, doctor, chiropract, fitness, gym, yoga, pilates, wellness, nutrition, tattoo, vet",
    tags: ["New Client", "Regular", "Member", "Gift Card", "Referral"],
    stages: ["Inquiry", "Consultation", "Plan Proposed", "Booked", "Not a fit"],
    statuses: ["Inquiry", "Client", "Past client"],
  },
  events: {
    label: "Weddings and events",
    words: "wedding, event, photo, video, cater, florist, flower, dj, band, music, venue",
    tags: ["Wedding", "Corporate", "Birthday", "Vendor", "Past Client", "Referral"],
    stages: ["Inquiry", "Call", "Quote Sent", "Contract Sent", "Booked", "Lost"],
    statuses: ["Inquiry", "Booked", "Past client"],
  },
  legal_tax: {
    label: "Legal and tax",
    words: "law, lawyer, legal, attorney, solicitor, notar, account, bookkeep, tax, payroll",
    tags: ["Prospect", "Client", "Business", "Deadline", "Past Client", "Referral Source"],
    stages: ["Inquiry", "Consultation", "Proposal", "Engaged", "Declined"],
    statuses: ["Inquiry", "Client", "Past client"],
  },
  other: {
    label: "Something else",
    words: "",
    tags: ["Lead", "Client", "Past Client", "High Priority"],
    stages: ["New", "In Progress", "Won", "Lost"],
    statuses: ["Lead", "Customer", "Past customer"],
  },
} satisfies Record<string, Trade>;

/** Returns "other" for an unknown trade. */
export function tradeOf(id: string | null | undefined): Trade {
  return Object.hasOwn(TRADES, id ?? "") ? TRADES[id as TradeId] : TRADES.other;
}

/** Finds the trade in a user's own words: "Roofing & gutters" is home services. */
export function findTrade(typed: string): TradeId | undefined {
  const words = ` ${foldWords(typed)} `;
  const trades = Object.entries(TRADES).filter(([id]) => id !== "other") as [TradeId, Trade][];
  const named = trades.find(([id, { label }]) => id === typed || ` ${foldText(label)} ` === words);
  const meant = trades.find(([, trade]) =>
    // Short words have to match completely, because many other words begin with them.
    trade.words
      .split(", ")
      .some((word) => word && words.includes(word.length > 3 ? ` ${word}` : ` ${word} `)),
  );
  return (named ?? meant)?.[0];
}

const STAGE_COLORS = ["#94A3B8", "#0EA5E9", "#6366F1", "#A855F7", "#F59E0B", "#EC4899"];
const WON_COLOR = "#10B981";
const LOST_COLOR = "#EF4444";

export interface StagePlan {
  name: string;
  color: string;
  is_won: 0 | 1;
  is_lost: 0 | 1;
}

/** The last stage but one wins a deal, the last one loses it. */
export function planStages(names: string[]): StagePlan[] {
  return names.map((name, i) => {
    const is_won = i === names.length - 2 ? 1 : 0;
    const is_lost = i === names.length - 1 ? 1 : 0;
    const color = is_won
      ? WON_COLOR
      : is_lost
        ? LOST_COLOR
        : (STAGE_COLORS[i % STAGE_COLORS.length] as string);
    return { name, color, is_won, is_lost };
  });
}

export function stageKind(stage: { is_won: number; is_lost: number }): "won" | "lost" | "normal" {
  return stage.is_won ? "won" : stage.is_lost ? "lost" : "normal";
}
