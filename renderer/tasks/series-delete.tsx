/** Asks how much of a series should be deleted. */
import { Repeat } from "lucide-react";
import { useState } from "react";
import type { DeleteScope } from "../../bridge/contract/tasks.ts";
import { PrimaryButton, SecondaryButton } from "../ui/button.tsx";
import { Checkbox, Radio } from "../ui/choice.tsx";
import { classes } from "../ui/classes.ts";
import type { ConfirmOffer } from "../ui/confirm.ts";
import { FormNotice } from "../ui/form.tsx";
import { Modal } from "../ui/modal.tsx";
import { useLoad } from "../ui/use-load.ts";
import { GOOGLE_REMOVE_LABEL, googleRemovalOffer } from "./delete.ts";

interface RecurringDeleteDialogProps {
  taskLabel: string;
  /** The number of selected tasks. `recurringCount` is the number of those that repeat. */
  count?: number;
  recurringCount?: number;
  /** The task whose copy in Google Calendar can be deleted too. Only for a single task. */
  googleTaskId?: string;
  /** Whether the task is the first date of its series. */
  firstDate?: boolean;
  onCancel: () => void;
  onConfirm: (scope: DeleteScope, removeFromGoogle: boolean) => Promise<void>;
}

const SCOPES: DeleteScope[] = ["this", "future", "all"];

const TITLES: Record<DeleteScope, string> = {
  this: "This instance only",
  future: "This and all future",
  all: "All instances",
};

export function RecurringDeleteDialog(props: RecurringDeleteDialogProps) {
  const { taskLabel, count = 1, recurringCount = count, googleTaskId, firstDate } = props;
  const [scope, setScope] = useState<DeleteScope>("this");
  const [alsoGoogle, setAlsoGoogle] = useState(false);
  const [deleting, setDeleting] = useState(false);
  const link = useLoad(
    async () => (googleTaskId ? googleRemovalOffer(googleTaskId, true) : { show: false }),
    [googleTaskId],
  );
  const google: ConfirmOffer = link.state === "loaded" ? link.value : { show: false };
  const nonRepeating = count - recurringCount;
  const hints = scopeHints(count > 1, Boolean(firstDate));

  async function remove() {
    setDeleting(true);
    await props.onConfirm(scope, google.show && alsoGoogle);
    setDeleting(false);
  }
  return (
    <Modal
      open
      onClose={props.onCancel}
      dismissable={!deleting}
      size="confirm"
      icon={Repeat}
      tone="danger"
      title="Delete recurring task"
      footer={
        <>
          <SecondaryButton disabled={deleting} onClick={props.onCancel}>
            Cancel
          </SecondaryButton>
          <PrimaryButton
            type="button"
            danger
            loading={deleting}
            loadingLabel="Deleting…"
            onClick={remove}
          >
            {scope === "this" && (count > 1 ? "Delete selected" : "Delete instance")}
            {scope === "future" && "Delete & end series"}
            {scope === "all" && "Delete entire series"}
          </PrimaryButton>
        </>
      }
    >
      <p className="truncate font-semibold">{taskLabel}</p>
      <p className="text-second">
        {count > 1
          ? `${recurringCount} recurring ${recurringCount === 1 ? "task is" : "tasks are"} part of a series.`
          : "This task is part of a recurring series."}{" "}
        Pick what to delete:
      </p>
      <div role="radiogroup" aria-label="What to delete" className="mt-3 flex flex-col gap-2">
        {SCOPES.map((option) => (
          <Radio
            key={option}
            name="delete-scope"
            look="card"
            label={
              <span className={classes(option === "all" && "text-danger")}>{TITLES[option]}</span>
            }
            about={hints[option]}
            checked={option === scope}
            onChoose={() => setScope(option)}
          />
        ))}
      </div>
      {nonRepeating > 0 && (
        <div className="mt-3">
          <FormNotice tone="warn">
            <strong className="font-semibold">Heads up:</strong> {nonRepeating} non-recurring{" "}
            {nonRepeating === 1 ? "task" : "tasks"} in this selection will delete normally
            regardless of the scope you pick.
          </FormNotice>
        </div>
      )}
      {google.show && (
        <div className="mt-4">
          <Checkbox
            checked={alsoGoogle}
            onChange={setAlsoGoogle}
            label={google.label ?? GOOGLE_REMOVE_LABEL}
          />
          {alsoGoogle && google.warning && <p className="mt-1 text-danger">{google.warning}</p>}
        </div>
      )}
    </Modal>
  );
}

function scopeHints(isSelection: boolean, isFirst: boolean): Record<DeleteScope, string> {
  if (isSelection) {
    return {
      this: "Delete each selected instance. Future occurrences of each series continue as scheduled.",
      future:
        "Delete each selected instance and end its series. Past completed occurrences are preserved.",
      all: "Delete every instance of each series — past, present, and future.",
    };
  }
  return {
    this: isFirst
      ? "Delete just this date. The series then starts on its next date."
      : "Delete just this one. Future occurrences continue as scheduled.",
    future: "Delete this one and end the series. Past completed occurrences are preserved.",
    all: "Delete every instance of this series — past, present, and future.",
  };
}
