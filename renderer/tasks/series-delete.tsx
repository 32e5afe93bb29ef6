/** Asks how much of a repeating series is to go. */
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
import { GOOGLE_REMOVE_LABEL, googleLinkInfo } from "./delete.ts";

interface RecurringDeleteDialogProps {
  taskLabel: string;
  /** How many are selected, and how many of them repeat. */
  count?: number;
  recurringCount?: number;
  /** Whose copy in Google Calendar may go too; only for a single one. */
  googleTaskId?: string;
  /** It is the first date of its series. */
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
    async () => (googleTaskId ? googleLinkInfo(googleTaskId, true) : { show: false }),
    [googleTaskId],
  );
  const google: ConfirmOffer = link.state === "loaded" ? link.value : { show: false };
  const others = count - recurringCount;
  const bodies = bodiesFor(count > 1, Boolean(firstDate));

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
        {SCOPES.map((one) => (
          <Radio
            key={one}
            name="delete-scope"
            look="card"
            label={<span className={classes(one === "all" && "text-danger")}>{TITLES[one]}</span>}
            about={bodies[one]}
            checked={one === scope}
            onChoose={() => setScope(one)}
          />
        ))}
      </div>
      {others > 0 && (
        <div className="mt-3">
          <FormNotice tone="warn">
            <strong className="font-semibold">Heads up:</strong> {others} non-recurring{" "}
            {others === 1 ? "task" : "tasks"} in this selection will delete normally regardless of
            the scope you pick.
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

function bodiesFor(isSelection: boolean, isFirst: boolean): Record<DeleteScope, string> {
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
