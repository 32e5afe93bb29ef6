/** Chooses the text of a bulk message: a new one or a saved template. */
import { PencilLine } from "lucide-react";
import { classes } from "../../ui/classes.ts";
import type { IconType } from "../../ui/icon.tsx";

interface TemplateChoicesProps<Template> {
  templates: readonly Template[];
  /** Null for a new text. */
  chosen: Template | null;
  onChoose: (template: Template | null) => void;
  /** Describes the choice of a new text. */
  aboutFresh: string;
  aboutOf: (template: Template) => string;
}

export const TemplateChoices = <Template extends { id: string; name: string }>(
  props: TemplateChoicesProps<Template>,
) => (
  <>
    <h3 className="mb-2 text-lead">Pick a template or write fresh</h3>
    <TemplateOption
      icon={PencilLine}
      name="Write fresh"
      about={props.aboutFresh}
      isChosen={props.chosen === null}
      onChoose={() => props.onChoose(null)}
    />
    <h4 className="mt-4 mb-1 font-medium text-second text-small">Saved templates</h4>
    {props.templates.map((template) => (
      <TemplateOption
        key={template.id}
        name={template.name}
        about={props.aboutOf(template)}
        isChosen={template.id === props.chosen?.id}
        onChoose={() => props.onChoose(template)}
      />
    ))}
  </>
);

interface TemplateOptionProps {
  icon?: IconType;
  name: string;
  about: string;
  isChosen: boolean;
  onChoose: () => void;
}

function TemplateOption(props: TemplateOptionProps) {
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
}
