/** One of the texts that a message to many can have. */
import { classes } from "../../ui/classes.ts";
import type { IconType } from "../../ui/icon.tsx";

interface TemplateOptionProps {
  icon?: IconType;
  name: string;
  about: string;
  isChosen: boolean;
  onChoose: () => void;
}

export const TemplateOption = (props: TemplateOptionProps) => {
  const { icon: Icon, name, about, isChosen, onChoose } = props;
  return (
    <button
      type="button"
      aria-pressed={isChosen}
      onClick={onChoose}
      className={classes(
        "mt-1 flex w-full items-center gap-3 rounded-md px-3 py-2 text-left transition-colors",
        isChosen ? "bg-accent-soft" : "hover:bg-quiet",
      )}
    >
      {Icon && <Icon size={14} className="text-second" />}
      <span className="min-w-0">
        <span className="block truncate font-medium">{name}</span>
        <span className="block truncate text-second">{about}</span>
      </span>
    </button>
  );
};
