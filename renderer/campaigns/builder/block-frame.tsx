import { memo, useMemo } from "react";
import type { Block } from "../../../domain/email-design/design.ts";
import { zonesOf } from "../../../domain/email-design/design.ts";
import { blockHtml, boxLook, zoneWidths } from "../../../domain/email-design/html/email.ts";
import { zoneTarget } from "../../../domain/email-design/tree.ts";
import { classes } from "../../ui/classes.ts";
import { BlockTools } from "./block-tools.tsx";
import { DropLine } from "./drop-line.tsx";
import { focusFields, KEYBOARD_CLICK } from "./focus.ts";
import { labelOf } from "./kinds.ts";
import { RenderedHtml } from "./rendered-html.tsx";
import { useBuilder, useView } from "./view.ts";

interface BlockFrameProps {
  block: Block;
  /** The width of the block's column. */
  width: number;
}

export const BlockFrame = memo(function BlockFrame({ block, width }: BlockFrameProps) {
  const { id, type } = block;
  const { view, editable } = useBuilder();
  const isSelected = useView(({ selected }) => selected === id);
  const isHovered = useView(({ hovered, dragged }) => hovered === id && !dragged);
  const isDragged = useView(({ dragged }) => dragged?.id === id);
  const isTarget = useView(({ target }) => target === id);
  const holdsOthers = zonesOf(type).length > 0;
  const html = useDrawing(block, width);
  const words = html
    .replace(/<[^>]*>|&#?\w+;/g, " ")
    .replace(/\s+/g, " ")
    .trim();
  return (
    <div
      data-block={id}
      className={classes(
        "relative scroll-mb-16",
        isDragged && "opacity-40",
        (isSelected || isHovered) &&
          "after:pointer-events-none after:absolute after:inset-0 after:z-10",
        isSelected
          ? "after:border-2 after:border-accent"
          : isHovered && "after:border after:border-[#D8D1C8]",
      )}
    >
      {isTarget && <DropLine />}
      {/* The button lies under the drawn block, which ignores clicks. So no link in the email can be followed here. */}
      <button
        type="button"
        aria-label={[labelOf(type), words.slice(0, 60)].filter(Boolean).join(": ")}
        aria-pressed={isSelected}
        onClick={({ detail }) => {
          const choose = () => view.setState({ selected: id });
          if (detail === KEYBOARD_CLICK) focusFields(choose);
          else choose();
        }}
        className="pointer-events-auto absolute inset-0 rounded-none -outline-offset-2"
      />
      {editable && (isSelected || isHovered || isDragged) && <BlockTools block={block} />}
      {holdsOthers ? <Zones block={block} width={width} /> : <RenderedHtml html={html} />}
    </div>
  );
});

function useDrawing(block: Block, width: number): string {
  const { renderOptions } = useBuilder();
  return useMemo(
    () => blockHtml(block, { ...renderOptions, width }),
    [block, renderOptions, width],
  );
}

/** Lays out the zones as the sent email does. If there is too little room, they are shown below each other. */
function Zones({ block, width }: BlockFrameProps) {
  const { gap, zones } = zoneWidths(block, width);
  const isBox = block.type === "container";
  const { background, padding, radius } = boxLook(isBox ? block.props : {});
  return (
    <div className="pointer-events-none relative" style={{ padding: "8px 24px" }}>
      <div
        className="flex flex-wrap"
        style={isBox ? { background, padding, borderRadius: radius } : undefined}
      >
        {zones.map(({ zone, width: zoneWidth }, at) => (
          <div
            key={zone}
            className="flex w-full flex-col"
            style={{ maxWidth: zoneWidth, marginRight: at < zones.length - 1 ? gap : 0 }}
          >
            <Zone
              blocks={block.children?.[zone] ?? []}
              target={zoneTarget(block.id, zone)}
              width={zoneWidth}
              empty={isBox ? "Drop blocks inside the box" : "Drop blocks here"}
            />
          </div>
        ))}
      </div>
    </div>
  );
}

interface ZoneProps {
  blocks: readonly Block[];
  target: string;
  width: number;
  empty: string;
}

function Zone({ blocks, target, width, empty }: ZoneProps) {
  const isTarget = useView((view) => view.target === target);
  const isDragging = useView(({ dragged }) => dragged !== null);
  const isEmpty = blocks.length === 0;
  return (
    <div
      data-drop-zone={target}
      className={classes(
        "relative min-h-14 flex-1",
        isDragging && "pointer-events-auto",
        (isEmpty || isDragging) && "bg-[#FAF9F8]",
        isEmpty &&
          "flex items-center justify-center px-2 text-center font-sans text-[#6A6159] text-small",
        isEmpty && isTarget && "bg-accent-soft! outline-1 outline-accent outline-dashed",
      )}
    >
      {isEmpty && empty}
      {blocks.map((block) => (
        <BlockFrame key={block.id} block={block} width={width} />
      ))}
      {!isEmpty && isTarget && <DropLine atEnd />}
    </div>
  );
}
