/** Tags as pills, and a row of colours to choose from. */
import { classes } from "./classes.ts";
import { ChipRemoveButton } from "./pill.tsx";
import { chooseByArrows } from "./radio-keys.ts";
import {
  ACCENT_COLOR_NAMES,
  ACCENT_COLOR_VALUES,
  normalizeTagColor,
  tagChipStyle,
} from "./tags.ts";

type ShownTag = { id?: string; name: string; color: string | null };

interface TagChipProps {
  tag: ShownTag;
  onRemove?: () => void;
  className?: string;
}

export function TagChip({ tag, onRemove, className }: TagChipProps) {
  return (
    <span
      style={tagChipStyle(tag.color)}
      className={classes(
        "hv-tag inline-flex h-[19px] max-w-full shrink-0 select-none items-center rounded-full px-2 font-medium text-[11.5px]",
        className,
      )}
    >
      <span className="truncate">{tag.name}</span>
      {onRemove && (
        <ChipRemoveButton
          label={`Remove ${tag.name} tag`}
          onClick={(event) => {
            event.stopPropagation();
            onRemove();
          }}
          className="-mr-1 ml-0.5 hover:bg-current/15"
        />
      )}
    </span>
  );
}

interface TagChipsProps {
  tags: readonly ShownTag[];
  className?: string;
}

export function TagChips({ tags, className }: TagChipsProps) {
  if (tags.length === 0) return null;
  return (
    <span className={classes("flex min-w-0 flex-wrap items-center gap-1", className)}>
      {tags.map((tag) => (
        <TagChip key={tag.id ?? tag.name} tag={tag} />
      ))}
    </span>
  );
}

interface TagColourPickerProps {
  value: string;
  onChange: (hex: string) => void;
  colours?: readonly string[];
  /** For colours without names: screen readers say "colour #2563EB". */
  word?: "color" | "colour";
  size?: number;
  className?: string;
}

export function TagColourPicker(props: TagColourPickerProps) {
  const { value, onChange, colours = ACCENT_COLOR_VALUES, word, size = 16, className } = props;
  const chosen = value.toLowerCase();
  const isOffered = colours.some((colour) => colour.toLowerCase() === chosen);
  return (
    <div
      role="radiogroup"
      aria-label="Colour"
      onKeyDown={chooseByArrows}
      className={classes("flex flex-wrap items-center gap-2", className)}
    >
      {(isOffered ? colours : [...colours, value]).map((colour) => {
        const ownName = ACCENT_COLOR_NAMES.get(colour.toUpperCase());
        const name = word ? `${word} ${colour}` : (ownName ?? colour);
        const checked = colour.toLowerCase() === chosen;
        return (
          // biome-ignore lint/a11y/useSemanticElements: a swatch is clicked like a button
          <button
            key={colour}
            type="button"
            role="radio"
            aria-checked={checked}
            tabIndex={checked ? 0 : -1}
            aria-label={name}
            title={name}
            onClick={() => onChange(colour)}
            style={{ width: size, height: size, background: normalizeTagColor(colour) }}
            className={classes(
              "rounded-full",
              checked && "ring-2 ring-ink ring-offset-2 ring-offset-sheet",
            )}
          />
        );
      })}
    </div>
  );
}
