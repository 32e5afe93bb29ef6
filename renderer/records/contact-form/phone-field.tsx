/** A phone number, and the star of the number that texts are sent to. */
import { Star } from "lucide-react";
import type { ComponentProps } from "react";
import { classes } from "../../ui/classes.ts";
import { TextInput } from "../../ui/input.tsx";

interface PhoneNumberFieldProps extends Omit<ComponentProps<"input">, "onChange" | "value"> {
  value: string;
  onChange: (text: string) => void;
  isPrimary: boolean;
  onStar: () => void;
}

export function PhoneNumberField(props: PhoneNumberFieldProps) {
  const { value, onChange, isPrimary, onStar, ...input } = props;
  const canStar = value.trim() !== "";
  const title = !canStar
    ? "Add a number first"
    : isPrimary
      ? "This number is the SMS default"
      : "Set as SMS default";
  const filled = isPrimary && canStar;
  return (
    <span className="relative block">
      <TextInput
        {...input}
        type="tel"
        value={value}
        onChange={({ target }) => onChange(target.value)}
        className="pr-9"
      />
      <button
        type="button"
        aria-label="Set as SMS default"
        aria-pressed={isPrimary}
        title={title}
        disabled={!canStar || isPrimary}
        onClick={onStar}
        className="absolute inset-y-0 right-1 my-auto flex size-7 items-center justify-center rounded-sm not-disabled:hover:bg-fill"
      >
        <Star size={14} className={classes(filled ? "fill-star text-star" : "text-second")} />
      </button>
    </span>
  );
}
