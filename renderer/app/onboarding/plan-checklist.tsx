import { Check, ChevronDown } from "lucide-react";
import { useState } from "react";
import type { SetupChecklistItem } from "../../../domain/api/onboarding.ts";
import { isCompleted } from "../../dashboard/setup/steps.ts";
import { buttonClass } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import type { Load } from "../../ui/use-load.ts";

interface PlanChecklistProps {
  steps: Load<SetupChecklistItem[]>;
  busy: boolean;
  onOpen: (route: string) => void;
}

export function PlanChecklist({ steps, busy, onOpen }: PlanChecklistProps) {
  const [opened, setOpened] = useState<string | null>();
  if (steps.state === "loading") {
    return <p className="mt-4 text-muted">Putting your list together…</p>;
  }
  if (steps.state === "failed") {
    return (
      <FailureLine onRetry={steps.reload} className="mt-4 text-second">
        Your list could not be loaded.
      </FailureLine>
    );
  }

  const required = steps.value.filter((item) => !item.optional);
  const optional = steps.value.filter((item) => item.optional);
  const first = required.find((item) => !isCompleted(item)) ?? required[0];
  const open = opened === undefined ? first?.key : opened;
  const row = (item: SetupChecklistItem, bullet: string) => (
    <Step
      key={item.key}
      item={item}
      bullet={bullet}
      open={item.key === open}
      busy={busy}
      onToggle={() => setOpened(item.key === open ? null : item.key)}
      onStart={() => onOpen(item.href)}
    />
  );
  return (
    <div className="mt-4 divide-y divide-line rounded-lg border border-edge bg-sheet">
      {required.map((item, index) => row(item, String(index + 1)))}
      {optional.length > 0 && (
        <h2 className="px-4 pt-3 pb-1.5 font-medium text-muted text-small">
          Also there when you want it
        </h2>
      )}
      {optional.map((item) => row(item, "·"))}
    </div>
  );
}

interface StepProps {
  item: SetupChecklistItem;
  bullet: string;
  open: boolean;
  busy: boolean;
  onToggle: () => void;
  onStart: () => void;
}

function Step({ item, bullet, open, busy, onToggle, onStart }: StepProps) {
  const settled = isCompleted(item);
  return (
    <div>
      <button
        type="button"
        aria-expanded={open}
        onClick={onToggle}
        className="flex min-h-10 w-full items-center gap-3 rounded-md px-4 text-left"
      >
        <span className="w-3 shrink-0 text-center text-muted">{bullet}</span>
        <span
          className={classes("min-w-0 flex-1 font-semibold", settled && "text-muted line-through")}
        >
          {item.title}
        </span>
        {settled ? (
          <Check size={14} aria-label="done" className="text-success" />
        ) : (
          item.minutes && <span className="text-muted text-small">about {item.minutes} min</span>
        )}
        <ChevronDown size={12} className={classes("text-muted", open && "rotate-180")} />
      </button>
      {open && (
        <div className="flex flex-col items-start gap-2 pr-4 pb-4 pl-10 text-second">
          {item.why && <p>{item.why}</p>}
          {item.before && (
            <p>
              <strong className="font-semibold text-ink">Have ready:</strong> {item.before}
            </p>
          )}
          <button
            type="button"
            disabled={busy}
            onClick={onStart}
            className={buttonClass("default", "sm")}
          >
            {settled ? "Open" : "Start here"}: {item.title}
          </button>
        </div>
      )}
    </div>
  );
}
