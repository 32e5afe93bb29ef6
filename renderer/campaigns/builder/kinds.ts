import {
  BadgeDollarSign,
  Box,
  ChartColumn,
  Code,
  Columns2,
  Columns3,
  Contact,
  Heading,
  Heading2,
  Image,
  Minus,
  MousePointerClick,
  MoveVertical,
  PanelBottom,
  PanelLeft,
  Quote,
  RectangleEllipsis,
  Share2,
  Star,
  TextAlignStart,
  Video,
} from "lucide-react";
import { BLOCK_TYPES, type BlockType } from "../../../domain/email-design/design.ts";
import type { IconType } from "../../ui/icon.tsx";

export const BLOCK_ICONS: Record<BlockType, IconType> = {
  text: TextAlignStart,
  header: Heading,
  section_header: Heading2,
  image: Image,
  video: Video,
  button: MousePointerClick,
  quote: Quote,
  star_rating: Star,
  logo_bar: RectangleEllipsis,
  social: Share2,
  agent_card: Contact,
  listing_card: BadgeDollarSign,
  market_stats: ChartColumn,
  columns: Columns2,
  columns3: Columns3,
  columns_asym: PanelLeft,
  container: Box,
  divider: Minus,
  spacer: MoveVertical,
  footer: PanelBottom,
  html: Code,
};

export const labelOf = (type: BlockType): string =>
  BLOCK_TYPES.find((known) => known.type === type)?.label ?? type;
