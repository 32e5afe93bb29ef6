import { ArrowDown, ArrowUp, Clock, Mail, MessageCircle, Trash2 } from "lucide-react";
import type { ReactNode } from "react";
import type { CampaignChannel } from "../../../../domain/api/campaigns/campaigns.ts";
import { IconButton } from "../../../ui/button.tsx";
import { SegmentedControl } from "../../../ui/choice.tsx";
import { classes } from "../../../ui/classes.ts";
import { StatusPill } from "../../../ui/pill.tsx";
import { showUndoToast } from "../../../ui/toast.tsx";
import { type DraftStep, withStep, withStepMoved } from "../draft.ts";
import { useEditor } from "../use-editor.ts";
import { channelOfStep } from "./open-message.ts";
import { StepTiming, timingInWords } from "./step-timing.tsx";
import { TextMessage } from "./text.tsx";

interface StepRowProps {
  step: DraftStep;
  index: number;
  isLast: boolean;
  previousChannel: CampaignChannel;
  isOpen: boolean;
  onToggle: () => void;
  hasVersions: boolean;
  variants: ReactNode;
}

export function StepRow(props: StepRowProps) {
  const { step, index, isLast, isOpen, onToggle, hasVersions } = props;
  const { campaign } = useEditor();
  const channel = channelOfStep(step, campaign);
  const Icon = channel === "sms" ? MessageCircle : Mail;
  const subject = channel === "email" && !hasVersions && step.content_json.subject;
  return (
    <li className="group relative not-first:border-line not-first:border-t">
      {/* The line that connects the numbers. */}
      <span
        aria-hidden="true"
        className={classes(
          "absolute left-6.5 w-px bg-edge",
          index === 0 ? "top-7" : "-top-px",
          isLast ? "h-7" : "bottom-0",
        )}
      />
      <div className="flex min-h-14 items-center pr-4 hover:bg-quiet">
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={onToggle}
          className="-outline-offset-2 flex min-w-0 flex-1 items-center gap-3 self-stretch py-1.5 pl-4 text-left"
        >
          <span
            className={classes(
              "z-1 flex size-5 shrink-0 items-center justify-center rounded-full border bg-sheet font-medium text-[11.5px]",
              isOpen ? "border-accent text-accent-ink" : "border-edge-strong text-second",
            )}
          >
            {index + 1}
          </span>
          <span className="min-w-0">
            <span className="flex items-center gap-2 font-semibold">
              <span className="truncate">
                Step {index + 1}
                {subject && ` — ${subject}`}
              </span>
              {hasVersions && <StatusPill>A/B</StatusPill>}
            </span>
            <span className="flex items-center gap-1.5 text-second text-small">
              <Clock size={12} />
              {timingInWords(step, index)}
            </span>
          </span>
        </button>
        <StepTools step={step} index={index} isLast={isLast} isOpen={isOpen} />
        <Icon size={14} className="ml-3 text-second" />
      </div>
      {isOpen && <OpenStep {...props} channel={channel} />}
    </li>
  );
}

function StepTools({
  step,
  index,
  isLast,
  isOpen,
}: Pick<StepRowProps, "step" | "index" | "isLast" | "isOpen">) {
  const { edit, editable } = useEditor();
  if (!editable) return null;
  const isFirst = index === 0;
  const { id } = step;
  const move = (by: 1 | -1) => edit((old) => withStepMoved(old, id, by));
  function remove() {
    edit((old) => ({ ...old, steps: old.steps.filter((other) => other.id !== id) }));
    showUndoToast(`Step ${index + 1} removed.`, async () =>
      edit((old) => ({ ...old, steps: old.steps.toSpliced(index, 0, step) })),
    );
  }
  return (
    <span
      className={classes(
        "flex opacity-0 focus-within:opacity-100 group-hover:opacity-100 max-md:opacity-100",
        // Phones show the buttons only on the open step, because they have no hover and little room.
        !isOpen && "max-md:hidden",
      )}
    >
      <IconButton
        icon={ArrowUp}
        label="Move up"
        size={28}
        disabled={isFirst}
        onClick={() => move(-1)}
      />
      <IconButton
        icon={ArrowDown}
        label="Move down"
        size={28}
        disabled={isLast}
        onClick={() => move(1)}
      />
      <IconButton
        icon={Trash2}
        label={isFirst ? "Step 1 cannot be removed" : "Remove this step"}
        size={28}
        disabled={isFirst}
        onClick={remove}
      />
    </span>
  );
}

function OpenStep(props: StepRowProps & { channel: CampaignChannel }) {
  const { step, index, previousChannel, hasVersions, variants, channel } = props;
  const { draft, edit, editable } = useEditor();
  const change = (changes: Partial<DraftStep>) => edit((old) => withStep(old, step.id, changes));
  const isLater = index > 0;
  const isPair = draft.test.variants.length === 2;
  return (
    <div
      className={classes(
        "grid gap-x-8 gap-y-5 pr-4 pb-5 pl-12",
        isLater && "grid-cols-2 max-xl:grid-cols-1",
      )}
    >
      {isLater && (
        <StepTiming
          step={step}
          previousStep={index}
          previousChannel={previousChannel}
          editable={editable}
          onChange={change}
        />
      )}
      <div className="flex min-w-0 flex-col gap-4">
        {editable && (
          <div>
            <p className="mb-1 font-medium text-second text-small">Send as</p>
            <div className="flex flex-wrap items-center gap-x-4 gap-y-1">
              <SegmentedControl
                aria-label="Send as"
                value={channel}
                onChange={(next) => change({ channel: next })}
                options={[
                  { value: "email", label: "Email", icon: Mail },
                  { value: "sms", label: "SMS", icon: MessageCircle },
                ]}
              />
              {channel === "email" && (
                <span className="text-muted">Its email stands below the steps.</span>
              )}
            </div>
          </div>
        )}
        {hasVersions && (
          <>
            <p className="max-w-180 text-second">
              This step goes out in {isPair ? "two" : "several"} versions — the audience is split
              evenly and {isPair ? "both" : "all"} send at once. Each version's opens, clicks and
              replies are reported separately once it has gone out. From{" "}
              <b className="font-semibold">step 2</b> everyone continues the same sequence,
              whichever version they were sent.
            </p>
            {variants}
          </>
        )}
        {!hasVersions && channel === "sms" && (
          <TextMessage
            path={{ step: step.id }}
            editable={editable}
            label="Message"
            hint="Plain text + merge tags. Opt-out copy appended if SMS compliance is enabled."
          />
        )}
      </div>
    </div>
  );
}
