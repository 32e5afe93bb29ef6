import { ChevronDown } from "lucide-react";
import type { SetupChecklistItem } from "../../../domain/api/onboarding.ts";
import { PrimaryButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { articleAbout, HelpLink } from "../../ui/help.tsx";
import { TickIcon } from "./round-tick.tsx";
import { isCompleted } from "./steps.ts";

interface ChecklistStepProps {
  step: SetupChecklistItem;
  expanded: boolean;
  onToggle: () => void;
  onTick: () => void;
  onGo: () => void;
}

export function ChecklistStep({ step, expanded, onToggle, onTick, onGo }: ChecklistStepProps) {
  const { title, detail, done, checked } = step;
  const settled = isCompleted(step);
  return (
    <li className={classes("flex gap-3 px-4", expanded && "bg-quiet")}>
      <button
        type="button"
        disabled={done}
        aria-label={done ? `${title} — done` : `Mark "${title}" done`}
        aria-pressed={settled}
        title={tickTitle(done, checked)}
        onClick={onTick}
        className="mt-2.75 size-4.5 rounded-full"
      >
        <TickIcon on={settled} />
      </button>
      <div className="min-w-0 flex-1">
        <button
          type="button"
          aria-expanded={expanded}
          onClick={onToggle}
          className="flex w-full items-start gap-3 rounded-md py-2.5 text-left"
        >
          <span className="min-w-0 flex-1">
            <span
              className={classes("block", settled ? "text-muted line-through" : "font-semibold")}
            >
              {title}
            </span>
            {!settled && !expanded && <span className="block text-second">{detail}</span>}
          </span>
          <ChevronDown size={12} className={classes("mt-1 text-muted", expanded && "rotate-180")} />
        </button>
        {expanded && <Guide step={step} onGo={onGo} />}
      </div>
    </li>
  );
}

function tickTitle(done: boolean, checked: boolean): string {
  if (done) return "Done — detected automatically";
  return checked ? "You marked this done — click to undo" : "Mark as done";
}

function Guide({ step, onGo }: { step: SetupChecklistItem; onGo: () => void }) {
  const { why, before, steps = [], examples = [], minutes } = step;
  const article = articleAbout(step.href);
  return (
    <div className="flex flex-col gap-2.5 pb-4 text-second">
      {why && <p>{why}</p>}
      {before && (
        <p>
          <strong className="font-semibold text-ink">Have ready:</strong> {before}
        </p>
      )}
      {steps.length > 0 && (
        <ol className="list-decimal pl-5 marker:text-muted">
          {steps.map((text) => (
            <li key={text}>{text}</li>
          ))}
        </ol>
      )}
      {examples.length > 0 && (
        <div className="rounded-md border border-line bg-sheet px-3 py-2">
          <div className="font-medium text-muted text-small">Try asking</div>
          {examples.map((text) => (
            <p key={text}>“{text}”</p>
          ))}
        </div>
      )}
      <div className="flex items-center gap-3">
        <PrimaryButton type="button" size="sm" onClick={onGo}>
          Take me there
        </PrimaryButton>
        {article && <HelpLink article={article}>Read more</HelpLink>}
        {minutes && <span className="text-muted text-small">About {minutes} min</span>}
      </div>
    </div>
  );
}
