/**
 * The design of an email: a tree of blocks, with its sender and its style. Any field may be missing. Code that changes
 * a design must keep fields that it doesn't know.
 */

export interface EmailDesign {
  subject?: string;
  /** Email programs show it after the subject. */
  preheader?: string;
  /** Without a sender, the one of the settings is used. */
  from_name?: string;
  from_email?: string;
  reply_to?: string;
  blocks?: StoredBlock[];
  styles?: DesignStyles;
  kind?: "newsletter";
}

/** The colours are stored as typed, and checked by `lookOf`. */
export interface DesignStyles {
  brandColor?: string;
  /** The colour around the email. */
  bgColor?: string;
  containerWidth?: number;
  textColor?: string;
  buttonColor?: string;
  font?: string;
}

type Align = "left" | "center" | "right";

export interface Logo {
  src: string;
  url: string;
  alt: string;
}

export interface SocialLink {
  platform: string;
  url: string;
}

export interface Stat {
  value: string;
  label: string;
  change: string;
}

/** The content of each type of block. */
export interface BlockProps {
  /** `html` without any "<" is plain text. */
  text: { html: string; align: Align; padding: string; color?: string };
  header: { html: string; level: number };
  section_header: { title: string; subtitle: string; align: Align; dividerColor: string };
  image: { src: string; alt: string; width: number; align: Align };
  video: { url: string; thumbnailUrl: string; alt: string; width: number; align: Align };
  button: { text: string; url: string; align: Align; bgColor?: string; textColor?: string };
  quote: { quote: string; author: string; role: string; avatarUrl: string };
  star_rating: { rating: number; size: number; color: string; align: Align };
  logo_bar: { align: Align; height: number; logos: Logo[] };
  social: { align: Align; links: SocialLink[] };
  agent_card: {
    name: string;
    phone: string;
    email: string;
    brokerage: string;
    photoUrl: string;
    title: string;
    website: string;
    note: string;
  };
  listing_card: {
    status: string;
    price: string;
    address: string;
    buttonText: string;
    imageUrl: string;
    beds: string;
    baths: string;
    sqft: string;
    url: string;
  };
  market_stats: { title: string; stats: Stat[]; footnote: string };
  columns: { gap: number };
  columns3: { gap: number };
  columns_asym: { gap: number; ratio: "left-narrow" | "right-narrow" };
  container: { bgColor: string; padding: string; borderRadius: number };
  divider: { color: string };
  spacer: { height: number };
  footer: { businessName: string; businessAddress: string; tagline: string; unsubText: string };
  html: { html: string };
}

export type BlockType = keyof BlockProps;

interface BlockOf<Type extends BlockType> {
  type: Type;
  props: Partial<BlockProps[Type]>;
}

interface StoredBlockOf<Type extends BlockType> extends BlockOf<Type> {
  id?: string;
  children?: { [zone: string]: StoredBlock[] };
}

interface IdentifiedBlockOf<Type extends BlockType> extends BlockOf<Type> {
  id: string;
  /** The blocks inside this one, by zone. */
  children?: { [zone: string]: Block[] };
}

/** Blocks of templates have no ids. */
export type StoredBlock = { [Type in BlockType]: StoredBlockOf<Type> }[BlockType];
export type Block = { [Type in BlockType]: IdentifiedBlockOf<Type> }[BlockType];

/** The editor offers them in this order. */
export const BLOCK_TYPES: readonly { type: BlockType; label: string; zones: readonly string[] }[] =
  [
    { type: "text", label: "Text", zones: [] },
    { type: "header", label: "Heading", zones: [] },
    { type: "section_header", label: "Section title", zones: [] },
    { type: "image", label: "Image", zones: [] },
    { type: "video", label: "Video", zones: [] },
    { type: "button", label: "Button", zones: [] },
    { type: "quote", label: "Quote", zones: [] },
    { type: "star_rating", label: "Stars", zones: [] },
    { type: "logo_bar", label: "Logo bar", zones: [] },
    { type: "social", label: "Social", zones: [] },
    { type: "agent_card", label: "Contact card", zones: [] },
    { type: "listing_card", label: "Listing", zones: [] },
    { type: "market_stats", label: "Market stats", zones: [] },
    { type: "columns", label: "2 columns", zones: ["left", "right"] },
    { type: "columns3", label: "3 columns", zones: ["left", "middle", "right"] },
    { type: "columns_asym", label: "1/3 + 2/3", zones: ["left", "right"] },
    { type: "container", label: "Box", zones: ["content"] },
    { type: "divider", label: "Divider", zones: [] },
    { type: "spacer", label: "Spacer", zones: [] },
    { type: "footer", label: "Footer", zones: [] },
    { type: "html", label: "HTML", zones: [] },
  ];

export const zonesOf = (type: BlockType): readonly string[] =>
  BLOCK_TYPES.find((known) => known.type === type)?.zones ?? [];
