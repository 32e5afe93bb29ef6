/** The numbered steps above every wizard. */
import { Check } from "lucide-react";
import { classes } from "./classes.ts";

interface WizardStepIndicatorProps {
  /** Counted from 1. */
  step: number;
  /** Must differ from each other. */
  labels: readonly string[];
  className?: string;
}

export function WizardStepIndicator({ step, labels, className }: WizardStepIndicatorProps) {
  return (
    <ol className={classes("flex items-center gap-3", className)}>
      {labels.map((label, i) => {
        const number = i + 1;
        const isCurrent = number === step;
        const isDone = number < step;
        return (
          <li
            key={label}
            aria-current={isCurrent ? "step" : undefined}
            className={classes(
              "flex min-w-0 items-center gap-2 text-second",
              number < labels.length && "flex-1",
            )}
          >
            <StepMark number={number} isCurrent={isCurrent} isDone={isDone} />
            <span
              className={classes(
                "truncate",
                isCurrent ? "font-semibold text-ink" : "font-medium max-md:sr-only",
                !isCurrent && !isDone && "text-muted",
              )}
            >
              {label}
            </span>
            {number < labels.length && (
              <span
                className={classes("ml-1 h-px min-w-3 flex-1", isDone ? "bg-accent" : "bg-edge")}
              />
            )}
          </li>
        );
      })}
    </ol>
  );
}

function StepMark(props: { number: number; isCurrent: boolean; isDone: boolean }) {
  const { number, isCurrent, isDone } = props;
  return (
    <span
      aria-hidden="true"
      className={classes(
        "flex size-5 shrink-0 items-center justify-center rounded-full border font-medium text-[11.5px]",
        isDone && "border-accent bg-accent text-on-accent",
        isCurrent && "border-accent text-accent-ink",
        !isDone && !isCurrent && "border-edge text-muted",
      )}
    >
      {isDone ? <Check size={12} /> : number}
    </span>
  );
}
