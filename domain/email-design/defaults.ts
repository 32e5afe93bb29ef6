/** The default content of new blocks. */
import type { Block, BlockProps, BlockType } from "./design.ts";
import { zonesOf } from "./design.ts";
import { safeLink } from "./look.ts";
import { newBlockId } from "./tree.ts";

/** The business that sends the email, for new footers. */
export interface FooterBusiness {
  name: string | null;
  /** The address in one line. */
  address: string | null;
}

/** Shown in a footer until the business has an address. Emails with this text are not sent. */
export const MISSING_ADDRESS = "[Your mailing address — required by law]";

/** Words that stand in new emails and blocks until the user writes their own. The page warns before they are sent. */
export const SAMPLE = {
  email: "Write your email here…",
  newsletter: "Write your update here…",
  headline: "Your headline here",
  section: "Section title",
  button: "Click me",
  praise: "They were exceptional to work with.",
  customer: "Happy customer",
  price: "$—",
};

/** True for everybody whom a business may write to, also for past customers who never signed up for anything. */
export const REASON_TO_WRITE =
  "You're receiving this because we've worked together or you asked to stay in touch.";

/** New social links begin with these addresses, to which the user adds the shop's name. */
const PROFILES = {
  twitter: "https://x.com/",
  instagram: "https://www.instagram.com/",
  linkedin: "https://www.linkedin.com/in/",
};

/** Without the shop's name, a link would only lead to the network's own page. */
export function leadsToProfile(url: unknown): boolean {
  const link = safeLink(url);
  return link !== null && !Object.values(PROFILES).includes(link);
}

/** Joins the lines of an address for the footer. */
export function oneLineAddress(address: string | null | undefined): string | null {
  const lines = (address ?? "").split(/\r?\n/).map((line) => line.trim());
  return lines.filter(Boolean).join(", ") || null;
}

export const newBlock = (type: BlockType, business?: FooterBusiness): Block =>
  ({
    id: newBlockId(),
    type,
    props: defaultsOf(business)[type],
    ...(zonesOf(type).length > 0 && {
      children: Object.fromEntries(zonesOf(type).map((zone) => [zone, []])),
    }),
  }) as Block;

const defaultsOf = (business?: FooterBusiness): BlockProps => ({
  text: { html: "", align: "left", padding: "16px 24px" },
  header: { html: SAMPLE.headline, level: 2 },
  section_header: {
    title: SAMPLE.section,
    subtitle: "",
    align: "left",
    dividerColor: "#B91C1C",
  },
  image: { src: "", alt: "", width: 600, align: "center" },
  video: { url: "", thumbnailUrl: "", alt: "Watch video", width: 560, align: "center" },
  button: { text: SAMPLE.button, url: "https://", align: "center" },
  quote: {
    quote: SAMPLE.praise,
    author: SAMPLE.customer,
    role: "",
    avatarUrl: "",
  },
  star_rating: { rating: 5, size: 20, color: "#F59E0B", align: "center" },
  logo_bar: {
    align: "center",
    height: 32,
    logos: [1, 2, 3].map((number) => ({ src: "", url: "", alt: `Partner ${number}` })),
  },
  social: {
    align: "center",
    links: Object.entries(PROFILES).map(([platform, url]) => ({ platform, url })),
  },
  agent_card: {
    name: "{{user.name}}",
    phone: "{{user.phone}}",
    email: "{{user.email}}",
    brokerage: "{{user.business_name}}",
    photoUrl: "",
    title: "",
    website: "",
    note: "",
  },
  listing_card: {
    status: "New listing",
    price: SAMPLE.price,
    address: "[Address]",
    buttonText: "View listing",
    imageUrl: "",
    beds: "",
    baths: "",
    sqft: "",
    url: "",
  },
  market_stats: {
    title: "Your local market this month",
    stats: ["Average price", "Days on market", "New listings"].map((label) => ({
      value: "—",
      label,
      change: "",
    })),
    footnote: "[Where these numbers come from]",
  },
  columns: { gap: 16 },
  columns3: { gap: 12 },
  columns_asym: { gap: 16, ratio: "left-narrow" },
  container: { bgColor: "#F5F5F4", padding: "16px 20px", borderRadius: 6 },
  divider: { color: "#E7E5E4" },
  spacer: { height: 24 },
  footer: {
    businessName: business?.name || "{{user.business_name}}",
    businessAddress: business?.address || MISSING_ADDRESS,
    tagline: REASON_TO_WRITE,
    unsubText: "Unsubscribe",
  },
  html: { html: "<!-- Custom HTML -->" },
});
