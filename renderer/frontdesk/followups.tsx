/** The tasks that follow by themselves from how a call ended. */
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
import { OUTCOMES } from "./words.ts";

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
    const others = (now: FollowupRule[]) => now.filter((rule) => rule.outcome !== outcome);
    try {
      if (on) {
        const { event, task } = OUTCOMES[outcome];
        const body = task || `Follow up on Frontdesk call (${event})`;
        const rule = ruleFor(outcome, body, 0);
        // Where a colleague has just made one, theirs stays.
        const made = await apiClient.ilvy.upsertFollowupRule({ ...rule, before: rule });
        change((now) => [...others(now), made]);
      } else {
        await apiClient.ilvy.deleteFollowupRule(outcome, null);
        change(others);
      }
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Save failed."));
    }
  }
  return (
    <ul className="mt-3 rounded-lg border border-line">
      {(Object.keys(OUTCOMES) as CallOutcome[]).map((outcome) => {
        const rule = rules.find((one) => one.outcome === outcome);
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

const LONGEST_DELAY = 90 * 24;

/** What is typed stays; the latest of it is stored, one save after the other. */
function RuleFields({ rule }: { rule: FollowupRule }) {
  const [text, setText] = useState(rule.action_body);
  const [hours, setHours] = useState(String(rule.delay_hours));
  const known = useRef({ action_body: rule.action_body, delay_hours: rule.delay_hours });
  const store = useLatestSaved(async (action_body: string, delay_hours: number) => {
    const before = known.current;
    known.current = { action_body, delay_hours };
    const changes = { ...ruleFor(rule.outcome, action_body, delay_hours), before };
    await apiClient.ilvy.upsertFollowupRule(changes).catch((failure) => {
      // What is typed next is a decision.
      known.current = { ...before, ...changedMeanwhile<typeof before>(failure) };
      throw failure;
    });
  });
  const delayOf = (typed: string) =>
    Math.min(LONGEST_DELAY, Math.max(0, Math.floor(Number(typed)) || 0));
  return (
    <span className="flex min-w-60 flex-1 flex-wrap items-center gap-2">
      <TextInput
        aria-label={`Task after “${OUTCOMES[rule.outcome].event}”`}
        placeholder={OUTCOMES[rule.outcome].task || "Task subject…"}
        value={text}
        onChange={({ target }) => {
          setText(target.value);
          store(target.value, delayOf(hours));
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
          max={LONGEST_DELAY}
          value={hours}
          onChange={({ target }) => {
            setHours(target.value);
            store(text, delayOf(target.value));
          }}
          className="h-7! w-18!"
        />
        hours after the call (0 = immediately)
      </label>
    </span>
  );
}

const TYPING_PAUSE = 500;

function useLatestSaved<Args extends unknown[]>(save: (...args: Args) => Promise<void>) {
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
        timer = setTimeout(run, TYPING_PAUSE);
      },
    };
  });
  // Whoever leaves at once has still typed it.
  useEffect(() => () => void queue.run(), [queue]);
  return queue.later;
}
