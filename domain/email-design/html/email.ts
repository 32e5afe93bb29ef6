/**
 * Turns a design into the HTML of an email. The editor only uses `blockHtml` for single blocks, and `zoneWidths` and
 * `boxLook` for the blocks around them.
 */
import { escapeHtml } from "../../email-text.ts";
import type { Block, BlockProps, EmailDesign, StoredBlock } from "../design.ts";
import { BLOCK_TYPES, zonesOf } from "../design.ts";
import { lookOf } from "../look.ts";
import { everyBlock } from "../tree.ts";
import { type LayoutType, type LeafType, RENDERERS } from "./blocks.ts";
import {
  box,
  colorOr,
  picturePlaceholder,
  pixels,
  type RenderOptions,
  SIDE_PADDING_PX,
  spacing,
  TABLE,
  toText,
} from "./markup.ts";

export type { RenderOptions };

/**
 * Returns an empty text if the block has nothing to show. The editor shows a placeholder instead, so that the user
 * finds the block again.
 */
export function blockHtml(block: StoredBlock | Block, options: RenderOptions): string {
  const render = RENDERERS[block.type as LeafType] as
    | ((props: object, options: RenderOptions) => string)
    | undefined;
  const html = render?.(block.props ?? {}, options) ?? "";
  if (html || !render || !options.isDraft) return html;
  const label = BLOCK_TYPES.find(({ type }) => type === block.type)?.label;
  return box(options, { padding: "8px 24px" }, picturePlaceholder(`${label} (empty)`, 12));
}

const SHARES: Record<Exclude<LayoutType, "container">, readonly number[]> = {
  columns: [1 / 2, 1 / 2],
  columns3: [1 / 3, 1 / 3, 1 / 3],
  columns_asym: [1 / 3, 2 / 3],
};

export interface ZoneWidth {
  zone: string;
  /** In pixels. If there is too little room, the zones are shown below each other. */
  width: number;
}

/** Returns the widths of a block's zones, if the block has the given width. */
export function zoneWidths(
  { type, props }: Pick<StoredBlock, "type" | "props">,
  width: number,
): { gap: number; zones: ZoneWidth[] } {
  const room = width - SIDE_PADDING_PX;
  if (type === "container") {
    const [, right = 20, , left = right] = sidesOf(spacing(Object(props).padding, "16px 20px"));
    return { gap: 0, zones: [{ zone: "content", width: room - left - right }] };
  }
  const gap = pixels((props as BlockProps["columns"]).gap, 16, 64);
  const shares = SHARES[type as "columns"] ?? [];
  const isReversed = (props as Partial<BlockProps["columns_asym"]>).ratio === "right-narrow";
  const names = zonesOf(type);
  const free = room - gap * (names.length - 1);
  const orderedShares = isReversed ? shares.toReversed() : shares;
  return {
    gap,
    zones: names.map((zone, at) => ({ zone, width: Math.floor(free * (orderedShares[at] ?? 1)) })),
  };
}

function sidesOf(padding: string): number[] {
  const [top = 0, right = top, bottom = top, left = right] = padding
    .split(" ")
    .map((size) => Number.parseInt(size, 10));
  return [top, right, bottom, left];
}

/** The style of a "container" block. */
export const boxLook = (props: Partial<BlockProps["container"]>) => ({
  background: colorOr(props.bgColor, "#F5F5F4"),
  padding: spacing(props.padding, "16px 20px"),
  radius: pixels(props.borderRadius, 6, 100),
});

const renderBlocks = (blocks: readonly StoredBlock[], options: RenderOptions): string =>
  blocks
    .map((block) =>
      zonesOf(block.type).length > 0 ? renderLayout(block, options) : blockHtml(block, options),
    )
    .join("");

function renderLayout(block: StoredBlock, options: RenderOptions): string {
  const { gap, zones } = zoneWidths(block, options.width);
  const zoneHtml = zones.map(({ zone, width }) =>
    renderBlocks(block.children?.[zone] ?? [], { ...options, width }),
  );
  if (block.type === "container") {
    const { background, padding, radius } = boxLook(block.props);
    const inner = `${TABLE} bgcolor="${background}" style="background-color:${background};border-radius:${radius}px"><tr><td style="padding:${padding}">${zoneHtml[0]}</td></tr></table>`;
    return box(options, { padding: "8px 24px", holdsBlocks: true }, inner);
  }
  // Outlook doesn't support inline blocks. It reads the table in these comments, which other programs ignore.
  const columns = zones.map(({ width }, at) => {
    const isLast = at === zones.length - 1;
    const space = isLast ? "" : `;margin-right:${gap}px`;
    return `<!--[if mso]><td width="${width + (isLast ? 0 : gap)}" valign="top"><![endif]--><div style="display:inline-block;width:100%;max-width:${width}px;vertical-align:top${space}">${zoneHtml[at]}</div><!--[if mso]></td><![endif]-->`;
  });
  const row = `<!--[if mso]><table role="presentation" cellspacing="0" cellpadding="0" border="0"><tr><![endif]-->${columns.join("")}<!--[if mso]></tr></table><![endif]-->`;
  return box(
    options,
    { padding: "8px 24px", style: "font-size:0;line-height:0", holdsBlocks: true },
    row,
  );
}

type EmailHtmlOptions = Pick<RenderOptions, "address" | "staysBlank">;

/** The HTML still has its placeholders. `fillEmailHtml` (`merge.ts`) fills them in for each recipient. */
export function emailHtml(design: EmailDesign, options: EmailHtmlOptions = {}): string {
  const look = lookOf(design.styles);
  const { width, backdrop, font } = look;
  const stored = design.blocks ?? [];
  const hasFooter = [...everyBlock(stored)].some(({ type }) => type === "footer");
  const blocks: StoredBlock[] = hasFooter ? stored : [...stored, { type: "footer", props: {} }];
  const body = renderBlocks(blocks, { ...options, look, width });
  const preheader = toText(design.preheader);
  // The email declares that its colours are light, and each text has a background. So a program with a dark theme turns
  // all colours or none.
  return `<!doctype html>
<html>
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="color-scheme" content="light">
<title>${escapeHtml(toText(design.subject))}</title>
</head>
<body style="margin:0;padding:0;background-color:${backdrop}">
${preheader && `<div style="font-size:1px;line-height:1px;color:${backdrop}">${escapeHtml(preheader)}${"&#847;&zwnj;&nbsp;".repeat(60)}</div>`}
${TABLE} bgcolor="${backdrop}" style="background-color:${backdrop}"><tr><td align="center" style="padding:16px 0">
<!--[if mso]><table role="presentation" width="${width}" cellspacing="0" cellpadding="0" border="0"><tr><td><![endif]-->
${TABLE} bgcolor="#FFFFFF" style="max-width:${width}px;background-color:#FFFFFF;font-family:${font}"><tr><td align="left">
${body}
</td></tr></table>
<!--[if mso]></td></tr></table><![endif]-->
</td></tr></table>
</body>
</html>`;
}

/** Whether the email shows nothing besides its footer. */
export function isBlankDesign(design: EmailDesign): boolean {
  const options: RenderOptions = { look: lookOf(), width: 600 };
  return ![...everyBlock(design.blocks ?? [])].some(
    (block) =>
      !["footer", "spacer", "divider"].includes(block.type) &&
      /\S/.test(blockHtml(block, options).replace(/<(?!img)[^<>]*>|&nbsp;/g, "")),
  );
}
