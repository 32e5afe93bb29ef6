/** One block on the canvas: chosen by a press, carried by its handle. */
import { memo, useMemo } from "react";
import { blockHtml, boxLook, zoneWidths } from "../../../domain/letter/html/page.ts";
import type { Block } from "../../../domain/letter/letter.ts";
import { zonesOf } from "../../../domain/letter/letter.ts";
import { zoneTarget } from "../../../domain/letter/tree.ts";
import { classes } from "../../ui/classes.ts";
import { BlockTools } from "./block-tools.tsx";
import { Drawn } from "./drawn.tsx";
import { DropLine } from "./drop-line.tsx";
import { BY_KEY, focusFields } from "./focus.ts";
import { labelOf } from "./kinds.ts";
import { useBuilder, useView } from "./view.ts";

interface BlockFrameProps {
  block: Block;
  /** Of the column that it stands in. */
  width: number;
}

export const BlockFrame = memo(function BlockFrame({ block, width }: BlockFrameProps) {
  const { id, type } = block;
  const { view, editable } = useBuilder();
  const isSelected = useView(({ selected }) => selected === id);
  const isHovered = useView(({ hovered, carried }) => hovered === id && !carried);
  const isCarried = useView(({ carried }) => carried?.id === id);
  const isPlace = useView(({ place }) => place === id);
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
        isCarried && "opacity-40",
        (isSelected || isHovered) &&
          "after:pointer-events-none after:absolute after:inset-0 after:z-10",
        isSelected
          ? "after:border-2 after:border-accent"
          : isHovered && "after:border after:border-[#D8D1C8]",
      )}
    >
      {isPlace && <DropLine />}
      {/* Lies under what is drawn, which can't be pressed itself: no link of a letter leads away from here. */}
      <button
        type="button"
        aria-label={[labelOf(type), words.slice(0, 60)].filter(Boolean).join(": ")}
        aria-pressed={isSelected}
        onClick={({ detail }) => {
          const choose = () => view.setState({ selected: id });
          if (detail === BY_KEY) focusFields(choose);
          else choose();
        }}
        className="pointer-events-auto absolute inset-0 rounded-none -outline-offset-2"
      />
      {editable && (isSelected || isHovered || isCarried) && <BlockTools block={block} />}
      {holdsOthers ? <Zones block={block} width={width} /> : <Drawn html={html} />}
    </div>
  );
});

function useDrawing(block: Block, width: number): string {
  const { drawing } = useBuilder();
  return useMemo(() => blockHtml(block, { ...drawing, width }), [block, drawing, width]);
}

/** As the letter lays them out: where there is too little room, they stand below each other. */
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
        {zones.map(({ zone, width: own }, at) => (
          <div
            key={zone}
            className="flex w-full flex-col"
            style={{ maxWidth: own, marginRight: at < zones.length - 1 ? gap : 0 }}
          >
            <Zone
              blocks={block.children?.[zone] ?? []}
              place={zoneTarget(block.id, zone)}
              width={own}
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
  place: string;
  width: number;
  empty: string;
}

function Zone({ blocks, place, width, empty }: ZoneProps) {
  const isPlace = useView((view) => view.place === place);
  const isCarrying = useView(({ carried }) => carried !== null);
  const isEmpty = blocks.length === 0;
  return (
    <div
      data-drop-zone={place}
      className={classes(
        "relative min-h-14 flex-1",
        isCarrying && "pointer-events-auto",
        (isEmpty || isCarrying) && "bg-[#FAF9F8]",
        isEmpty &&
          "flex items-center justify-center px-2 text-center font-sans text-[#6A6159] text-small",
        isEmpty && isPlace && "bg-accent-soft! outline-1 outline-accent outline-dashed",
      )}
    >
      {isEmpty && empty}
      {blocks.map((block) => (
        <BlockFrame key={block.id} block={block} width={width} />
      ))}
      {!isEmpty && isPlace && <DropLine atEnd />}
    </div>
  );
}
