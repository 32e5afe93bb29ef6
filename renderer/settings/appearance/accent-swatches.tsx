import { Check } from "lucide-react";
import { useAppearanceStore } from "../../stores/appearance.ts";
import { ACCENTS, ACCENTS_BY_ID } from "../../theme/accents.ts";
import { chooseByArrows } from "../../ui/radio-keys.ts";

export function AccentSwatches() {
  const { theme, accent, setAccent } = useAppearanceStore();
  const isDark = theme === "dark";
  return (
    <>
      <div
        role="radiogroup"
        aria-label="Accent color"
        onKeyDown={chooseByArrows}
        className="flex flex-wrap gap-2"
      >
        {ACCENTS.map(({ id, name, color, strong, dark }) => {
          const isChosen = id === accent;
          return (
            // biome-ignore lint/a11y/useSemanticElements: a swatch is pressed like a button
            <button
              key={id}
              type="button"
              role="radio"
              aria-checked={isChosen}
              tabIndex={isChosen ? 0 : -1}
              aria-label={name}
              title={name}
              onClick={() => setAccent(id)}
              style={{
                background: isDark ? dark : color,
                borderColor: isChosen ? (isDark ? dark : strong) : "transparent",
              }}
              className="flex size-7 items-center justify-center rounded-md border-2 text-white"
            >
              {isChosen && <Check size={14} strokeWidth={3} />}
            </button>
          );
        })}
      </div>
      <span className="text-second">{ACCENTS_BY_ID.get(accent)?.name}</span>
    </>
  );
}
