/** Edits the rules that create a task after a call. There is one rule for each outcome of a call. */
import { ChevronDown, ChevronRight } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { toast } from "sonner";
import type { CallOutcome, FollowupRule, FollowupRuleBody } from "../../domain/api/frontdesk.ts";
import { apiClient } from "../api/client.ts";
import { changedMeanwhile } from "../records/form/changed-meanwhile.ts";
import { Switch } from "../ui/choice.tsx";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { FailureLine } from "../ui/failure-line.tsx";
import { TextInput } from "../ui/input.tsx";
import { useLoad } from "../ui/use-load.ts";
import { OUTCOMES } from "./call-texts.ts";

export function Followups() {
  const [isOpen, setOpen] = useState(false);
  const Chevron = isOpen ? ChevronDown : ChevronRight;
  return (
    <section>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className="flex w-full items-baseline gap-2 rounded-sm text-left"
      >
        <Chevron size={14} className="shrink-0 self-center text-muted" />
        <span className="shrink-0 text-lead">Auto-followups</span>
        <span className="text-second text-small">
          Auto-create a task when a Frontdesk call ends with a given outcome. Saves immediately on
          every flip.
        </span>
      </button>
      {isOpen && <Rules />}
    </section>
  );
}

function Rules() {
  const load = useLoad(async () => {
    const rules = await apiClient.ilvy.listFollowupRules();
    return rules.filter(({ playbook_key }) => !playbook_key);
  }, []);
  if (load.state === "loading") return <p className="mt-3 text-muted">Loading rules…</p>;
  if (load.state === "failed") {
    return <FailureLine onRetry={load.reload}>The rules didn’t load ({load.error}).</FailureLine>;
  }
  const { value: rules, change } = load;

  async function flip(outcome: CallOutcome, on: boolean) {
    const withoutRule = (now: FollowupRule[]) => now.filter((rule) => rule.outcome !== outcome);
    try {
      if (on) {
        const { event, task } = OUTCOMES[outcome];
        const body = task || `Follow up on Frontdesk call (${event})`;
        const rule = ruleFor(outcome, body, 0);
        // If a colleague has just created this rule, theirs is kept.
        const saved = await apiClient.ilvy.upsertFollowupRule({ ...rule, before: rule });
        change((now) => [...withoutRule(now), saved]);
      } else {
        await apiClient.ilvy.deleteFollowupRule(outcome, null);
        change(withoutRule);
      }
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Save failed."));
    }
  }
  return (
    <ul className="mt-3 rounded-lg border border-line">
      {(Object.keys(OUTCOMES) as CallOutcome[]).map((outcome) => {
        const rule = rules.find((existing) => existing.outcome === outcome);
        const { event } = OUTCOMES[outcome];
        return (
          <li
            key={outcome}
            className="flex min-h-12 flex-wrap items-center gap-x-4 gap-y-2 border-line border-t px-4 py-2 first:border-t-0"
          >
            <Switch
              small
              label={event}
              checked={rule !== undefined}
              onChange={(on) => flip(outcome, on)}
            />
            <span className="w-44 font-medium">{event}</span>
            {rule && <RuleFields rule={rule} />}
          </li>
        );
      })}
    </ul>
  );
}

const ruleFor = (outcome: CallOutcome, body: string, hours: number): FollowupRuleBody => ({
  outcome,
  action_type: "create_task",
  action_body: body,
  delay_hours: hours,
  enabled: true,
  playbook_key: null,
});

const MAX_DELAY_HOURS = 90 * 24;

/** Saves while the user types, one request after the other. A late reply doesn't overwrite the typed text. */
function RuleFields({ rule }: { rule: FollowupRule }) {
  const [text, setText] = useState(rule.action_body);
  const [hours, setHours] = useState(String(rule.delay_hours));
  const stored = useRef({ action_body: rule.action_body, delay_hours: rule.delay_hours });
  const saveLater = useDelayedSave(async (action_body: string, delay_hours: number) => {
    const before = stored.current;
    stored.current = { action_body, delay_hours };
    const changes = { ...ruleFor(rule.outcome, action_body, delay_hours), before };
    await apiClient.ilvy.upsertFollowupRule(changes).catch((failure) => {
      // After a conflict, these are the colleague's values. The next text that the user types replaces them.
      stored.current = { ...before, ...changedMeanwhile<typeof before>(failure) };
      throw failure;
    });
  });
  const delayOf = (typed: string) =>
    Math.min(MAX_DELAY_HOURS, Math.max(0, Math.floor(Number(typed)) || 0));
  return (
    <span className="flex min-w-60 flex-1 flex-wrap items-center gap-2">
      <TextInput
        aria-label={`Task after “${OUTCOMES[rule.outcome].event}”`}
        placeholder={OUTCOMES[rule.outcome].task || "Task subject…"}
        value={text}
        onChange={({ target }) => {
          setText(target.value);
          saveLater(target.value, delayOf(hours));
        }}
        className="h-7! min-w-50 flex-1"
      />
      <label
        htmlFor={`due-${rule.id}`}
        className="flex shrink-0 items-center gap-1.5 text-second text-small"
      >
        Due in
        <TextInput
          id={`due-${rule.id}`}
          type="number"
          min={0}
          max={MAX_DELAY_HOURS}
          value={hours}
          onChange={({ target }) => {
            setHours(target.value);
            saveLater(text, delayOf(target.value));
          }}
          className="h-7! w-18!"
        />
        hours after the call (0 = immediately)
      </label>
    </span>
  );
}

const SAVE_DELAY_MS = 500;

function useDelayedSave<Args extends unknown[]>(save: (...args: Args) => Promise<void>) {
  const [queue] = useState(() => {
    let waiting: Args | null = null;
    let isSaving = false;
    let timer: ReturnType<typeof setTimeout> | undefined;
    async function run() {
      clearTimeout(timer);
      if (isSaving || !waiting) return;
      const args = waiting;
      waiting = null;
      isSaving = true;
      try {
        await save(...args);
      } catch (failure) {
        toast.error(cleanErrorMessage(failure, "Save failed."));
      }
      isSaving = false;
      await run();
    }
    return {
      run,
      later(...args: Args) {
        waiting = args;
        clearTimeout(timer);
        timer = setTimeout(run, SAVE_DELAY_MS);
      },
    };
  });
  // If the user leaves the page, saves at once.
  useEffect(() => () => void queue.run(), [queue]);
  return queue.later;
}
