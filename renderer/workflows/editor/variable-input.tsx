import { useId } from "react";
import { classes } from "../../ui/classes.ts";
import { Combobox } from "../../ui/combobox.tsx";
import { TextArea, TextInput } from "../../ui/input.tsx";
import { matching } from "../matching.ts";
import type { PriorSteps } from "../steps/form-props.ts";
import { VariableMenu } from "./variable-menu.tsx";

interface VariableTextInputProps {
  label: string;
  placeholder?: string;
  value: string;
  onChange: (text: string) => void;
  priorSteps: PriorSteps;
  lines?: number;
  /** Usual values. Any other text is allowed, too. */
  suggestions?: readonly string[];
  className?: string;
}

export function VariableTextInput(props: VariableTextInputProps) {
  const { label, value, onChange, priorSteps, placeholder, lines = 1, suggestions } = props;
  const id = useId();
  const input = {
    id,
    ref: caretToEnd,
    value,
    placeholder,
    onChange: ({ target }: { target: { value: string } }) => onChange(target.value),
  };
  return (
    <div className={classes("flex min-w-0 flex-col gap-1", props.className)}>
      <div className="flex items-center justify-between gap-2">
        <label htmlFor={id} className="truncate font-medium text-second text-small">
          {label}
        </label>
        <VariableMenu field={id} onChange={onChange} priorSteps={priorSteps} />
      </div>
      {lines > 1 ? (
        <TextArea {...input} rows={lines} className="min-h-0!" />
      ) : suggestions ? (
        <Combobox
          id={id}
          value={value}
          placeholder={placeholder}
          onText={onChange}
          allowsOther
          find={() => matching(suggestions, value)}
          onPick={({ label: picked }) => onChange(picked)}
        />
      ) : (
        <TextInput {...input} />
      )}
    </div>
  );
}

/**
 * Moves the caret to the end. Otherwise variables would be inserted before the text if the field wasn't focused yet.
 */
function caretToEnd(field: HTMLInputElement | HTMLTextAreaElement | null): void {
  field?.setSelectionRange(field.value.length, field.value.length);
}
