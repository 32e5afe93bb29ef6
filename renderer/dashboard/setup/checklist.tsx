import { Fragment, useState } from "react";
import { useNavigate } from "react-router";
import type { SetupChecklistItem } from "../../../domain/api/onboarding.ts";
import { apiClient } from "../../api/client.ts";
import { Button } from "../../ui/button.tsx";
import { takeFocus } from "../../ui/focus.ts";
import { DialogCloseButton } from "../../ui/modal.tsx";
import { ChecklistStep } from "./checklist-step.tsx";
import { isCompleted } from "./steps.ts";

interface ChecklistProps {
  steps: SetupChecklistItem[];
  onChange: (change: (steps: SetupChecklistItem[]) => SetupChecklistItem[]) => void;
  onClose: () => void;
  onHide: () => void;
}

export function Checklist({ steps, onChange, onClose, onHide }: ChecklistProps) {
  const navigate = useNavigate();
  const [expanded, setExpanded] = useState(() => steps.find((step) => !isCompleted(step))?.key);
  const done = steps.filter(isCompleted).length;
  const isDone = done === steps.length;

  async function tick({ key, checked }: SetupChecklistItem) {
    const set = (to: boolean) =>
      onChange((all) => all.map((step) => (step.key === key ? { ...step, checked: to } : step)));
    set(!checked);
    try {
      await apiClient.dashboard.setupChecklistCheck(key, !checked);
    } catch {
      set(checked);
    }
  }

  return (
    <>
      <header className="shrink-0 px-4 pt-3 pb-4">
        <div className="flex items-center justify-between">
          <h2 ref={takeFocus} tabIndex={-1} className="text-lead outline-none">
            Getting set up
          </h2>
          <DialogCloseButton onClose={onClose} className="-mr-2" />
        </div>
        <div className="mt-1 flex items-center gap-3">
          <span className="h-1.5 flex-1 overflow-hidden rounded-full bg-fill">
            <span
              style={{ width: `${(done / steps.length) * 100}%` }}
              className={`block h-full rounded-full ${isDone ? "bg-success" : "bg-accent"}`}
            />
          </span>
          <span className="text-muted text-small">
            {done} of {steps.length}
          </span>
        </div>
      </header>
      <ul className="max-h-115 min-h-0 overflow-y-auto border-line border-t">
        {steps.map((step, index) => (
          <Fragment key={step.key}>
            {step.optional && !steps[index - 1]?.optional && (
              <li className="px-4 pt-3 pb-1 font-medium text-muted text-small">Also available</li>
            )}
            <ChecklistStep
              step={step}
              expanded={step.key === expanded}
              onToggle={() => setExpanded(step.key === expanded ? undefined : step.key)}
              onTick={() => tick(step)}
              onGo={() => {
                onClose();
                navigate(step.href);
              }}
            />
          </Fragment>
        ))}
      </ul>
      <footer className="flex shrink-0 items-center justify-between gap-3 border-line border-t py-2 pr-2 pl-4 text-muted text-small">
        {isDone ? "All set. You can put this away for good." : "Ticks save to your account."}
        <span title="Never show this again">
          <Button variant="ghost" size="sm" onClick={onHide}>
            Hide forever
          </Button>
        </span>
      </footer>
    </>
  );
}
