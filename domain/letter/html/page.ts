/**
 * A letter as the HTML of a mail. The canvas draws each block by `blockHtml`, and lays the others around them by
 * `zoneWidths` and `boxLook`; the preview and the service take the whole.
 */
import { escapeHtml } from "../../email-text.ts";
import type { Block, BlockProps, EmailDesign, StoredBlock } from "../letter.ts";
import { BLOCK_TYPES, zonesOf } from "../letter.ts";
import { lookOf } from "../look.ts";
import { everyBlock } from "../tree.ts";
import { DRAWINGS, type LayoutType, type LeafType } from "./blocks.ts";
import {
  box,
  colorOr,
  type Drawing,
  emptyPicture,
  pixels,
  plain,
  spacing,
  TABLE,
} from "./markup.ts";

export type { Drawing };

/**
 * Of one that holds no others; nothing where it has nothing to show. Who designs the letter sees it all the same, since
 * they have to find it again.
 */
export function blockHtml(block: StoredBlock | Block, drawing: Drawing): string {
  const draw = DRAWINGS[block.type as LeafType] as
    | ((props: object, drawing: Drawing) => string)
    | undefined;
  const html = draw?.(block.props ?? {}, drawing) ?? "";
  if (html || !draw || !drawing.isDraft) return html;
  const label = BLOCK_TYPES.find(({ type }) => type === block.type)?.label;
  return box(drawing, { padding: "8px 24px" }, emptyPicture(`${label} (empty)`, 12));
}

const SHARES: Record<Exclude<LayoutType, "container">, readonly number[]> = {
  columns: [1 / 2, 1 / 2],
  columns3: [1 / 3, 1 / 3, 1 / 3],
  columns_asym: [1 / 3, 2 / 3],
};

export interface ZoneWidth {
  zone: string;
  /** In pixels. Where there is less room than all need, they stand below each other. */
  width: number;
}

/** How wide the zones of a block are that is as wide as given. */
export function zoneWidths(
  { type, props }: Pick<StoredBlock, "type" | "props">,
  width: number,
): { gap: number; zones: ZoneWidth[] } {
  const room = width - SIDES;
  if (type === "container") {
    const [, right = 20, , left = right] = sidesOf(spacing(Object(props).padding, "16px 20px"));
    return { gap: 0, zones: [{ zone: "content", width: room - left - right }] };
  }
  const gap = pixels((props as BlockProps["columns"]).gap, 16, 64);
  const shares = SHARES[type as "columns"] ?? [];
  const isTurned = (props as Partial<BlockProps["columns_asym"]>).ratio === "right-narrow";
  const names = zonesOf(type);
  const free = room - gap * (names.length - 1);
  const inOrder = isTurned ? shares.toReversed() : shares;
  return {
    gap,
    zones: names.map((zone, at) => ({ zone, width: Math.floor(free * (inOrder[at] ?? 1)) })),
  };
}

const SIDES = 48;

function sidesOf(padding: string): number[] {
  const [top = 0, right = top, bottom = top, left = right] = padding
    .split(" ")
    .map((size) => Number.parseInt(size, 10));
  return [top, right, bottom, left];
}

/** How a "container" looks. */
export const boxLook = (props: Partial<BlockProps["container"]>) => ({
  background: colorOr(props.bgColor, "#F5F5F4"),
  padding: spacing(props.padding, "16px 20px"),
  radius: pixels(props.borderRadius, 6, 100),
});

const drawAll = (blocks: readonly StoredBlock[], drawing: Drawing): string =>
  blocks
    .map((block) =>
      zonesOf(block.type).length > 0 ? layout(block, drawing) : blockHtml(block, drawing),
    )
    .join("");

function layout(block: StoredBlock, drawing: Drawing): string {
  const { gap, zones } = zoneWidths(block, drawing.width);
  const within = zones.map(({ zone, width }) =>
    drawAll(block.children?.[zone] ?? [], { ...drawing, width }),
  );
  if (block.type === "container") {
    const { background, padding, radius } = boxLook(block.props);
    const inner = `${TABLE} bgcolor="${background}" style="background-color:${background};border-radius:${radius}px"><tr><td style="padding:${padding}">${within[0]}</td></tr></table>`;
    return box(drawing, { padding: "8px 24px", isFrame: true }, inner);
  }
  // Programs that know no inline blocks read the table in the comments, the others never do.
  const columns = zones.map(({ width }, at) => {
    const isLast = at === zones.length - 1;
    const space = isLast ? "" : `;margin-right:${gap}px`;
    return `<!--[if mso]><td width="${width + (isLast ? 0 : gap)}" valign="top"><![endif]--><div style="display:inline-block;width:100%;max-width:${width}px;vertical-align:top${space}">${within[at]}</div><!--[if mso]></td><![endif]-->`;
  });
  const row = `<!--[if mso]><table role="presentation" cellspacing="0" cellpadding="0" border="0"><tr><![endif]-->${columns.join("")}<!--[if mso]></tr></table><![endif]-->`;
  return box(
    drawing,
    { padding: "8px 24px", style: "font-size:0;line-height:0", isFrame: true },
    row,
  );
}

/** What is known of who sends it. */
type LetterOptions = Pick<Drawing, "address" | "staysBlank">;

/** With its placeholders, which `fillLetter` (`merge.ts`) fills in for each recipient. */
export function letterHtml(letter: EmailDesign, options: LetterOptions = {}): string {
  const look = lookOf(letter.styles);
  const { width, backdrop, font } = look;
  const stored = letter.blocks ?? [];
  const hasFooter = [...everyBlock(stored)].some(({ type }) => type === "footer");
  const blocks: StoredBlock[] = hasFooter ? stored : [...stored, { type: "footer", props: {} }];
  const body = drawAll(blocks, { ...options, look, width });
  const preheader = plain(letter.preheader);
  // The colours are said to be meant for light, and none stands without its ground: turned dark, all of it turns.
  return `<!doctype html>
<html>
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="color-scheme" content="light">
<title>${escapeHtml(plain(letter.subject))}</title>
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

/** Whether it says and shows nothing besides its footer. */
export function isBlankLetter(letter: EmailDesign): boolean {
  const drawing: Drawing = { look: lookOf(), width: 600 };
  return ![...everyBlock(letter.blocks ?? [])].some(
    (block) =>
      !["footer", "spacer", "divider"].includes(block.type) &&
      /\S/.test(blockHtml(block, drawing).replace(/<(?!img)[^<>]*>|&nbsp;/g, "")),
  );
}
