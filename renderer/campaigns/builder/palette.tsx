import { BLOCK_TYPES, type BlockType } from "../../../domain/email-design/design.ts";
import { classes } from "../../ui/classes.ts";
import { startDrag } from "./drag.ts";
import { focusFields, KEYBOARD_CLICK } from "./focus.ts";
import { BLOCK_ICONS } from "./kinds.ts";
import { useBuilder, useView } from "./view.ts";

export const Palette = ({ onAdd }: { onAdd: (type: BlockType) => void }) => (
  <>
    <h2 className="flex h-11 items-center px-(--content-inset) font-semibold max-xl:sr-only">
      Blocks
    </h2>
    <ul className="px-[calc(var(--content-inset)-8px)] max-xl:px-2.5 max-xl:pt-2">
      {BLOCK_TYPES.map(({ type, label }) => (
        <li key={type}>
          <PaletteItem type={type} label={label} onAdd={() => onAdd(type)} />
        </li>
      ))}
    </ul>
    <p className="px-(--content-inset) py-3 text-muted text-small max-xl:hidden">
      Click a block to add it, or drag onto the canvas to drop it at a specific spot.
    </p>
  </>
);

interface PaletteItemProps {
  type: BlockType;
  label: string;
  onAdd: () => void;
}

function PaletteItem({ type, label, onAdd }: PaletteItemProps) {
  const builder = useBuilder();
  const isDragged = useView(({ dragged }) => dragged?.type === type && !dragged.id);
  const Icon = BLOCK_ICONS[type];
  return (
    <button
      type="button"
      title={label}
      disabled={!builder.editable}
      onClick={({ detail }) => {
        if (detail === KEYBOARD_CLICK) focusFields(onAdd);
        else onAdd();
      }}
      onPointerDown={(event) => startDrag(event, { type }, builder)}
      className={classes(
        "flex h-7.5 w-full touch-none select-none items-center gap-2.5 rounded-md px-2 text-left font-medium text-body transition-colors not-disabled:hover:bg-fill disabled:opacity-40 max-xl:justify-center max-xl:px-0",
        isDragged && "opacity-40",
      )}
    >
      <Icon size={14} className="shrink-0 text-second" />
      <span className="truncate max-xl:sr-only">{label}</span>
    </button>
  );
}
