import { Dialog } from "radix-ui";
import { useEffect, useState } from "react";
import { SecondaryButton } from "../../ui/button.tsx";
import { readLocalFlag, writeLocalFlag } from "../../ui/local-flags.ts";
import { Popover } from "../../ui/menu.tsx";
import { showUndoToast } from "../../ui/toast.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { useMedia } from "../../ui/use-media.ts";
import { useReturn } from "../../ui/use-return.ts";
import { Checklist } from "./checklist.tsx";
import { ProgressRing } from "./progress-ring.tsx";
import { isCompleted, loadSetupSteps } from "./steps.ts";

const HIDDEN_FLAG = "hv_setup_hidden";
const OPENED_FLAG = "hv_setup_open";

export function SetupChecklistButton() {
  const [hidden, setHidden] = useState(() => readLocalFlag(HIDDEN_FLAG));
  if (hidden) return null;
  const change = (isHidden: boolean) => {
    writeLocalFlag(HIDDEN_FLAG, isHidden);
    setHidden(isHidden);
  };
  const hide = () => {
    change(true);
    // Offer "Undo", because nothing else can show the list again.
    showUndoToast("The setup list is hidden.", async () => change(false));
  };
  return <VisibleButton onHide={hide} />;
}

function VisibleButton({ onHide }: { onHide: () => void }) {
  const load = useLoad(loadSetupSteps, []);
  useReturn(load.reload);
  const [open, setOpen] = useState(false);
  // A narrow window has no room for a drop-down, so the list opens as a sheet at the bottom.
  const isNarrow = useMedia("(width < 640px)");
  const steps = load.state === "loaded" ? load.value : [];
  const done = steps.filter(isCompleted).length;
  const left = steps.length - done;

  // Open the list once by itself, so that new users find it.
  useEffect(() => {
    if (left === 0 || readLocalFlag(OPENED_FLAG)) return;
    writeLocalFlag(OPENED_FLAG);
    setOpen(true);
  }, [left]);

  if (load.state !== "loaded" || steps.length === 0) return null;
  const button = (
    <SecondaryButton>
      <ProgressRing done={done} total={steps.length} />
      Set up
      <span className="font-normal text-muted text-small">
        {left === 0 ? "done" : `${done}/${steps.length}`}
      </span>
    </SecondaryButton>
  );
  const list = (
    <Checklist
      steps={steps}
      onChange={load.change}
      onClose={() => setOpen(false)}
      onHide={onHide}
    />
  );
  if (!isNarrow) {
    return (
      <Popover
        trigger={button}
        open={open}
        onOpenChange={setOpen}
        align="end"
        label="Getting set up"
        className="flex w-[min(400px,calc(100vw-32px))] flex-col overflow-hidden! p-0!"
      >
        {list}
      </Popover>
    );
  }
  return (
    <Dialog.Root open={open} onOpenChange={setOpen}>
      <Dialog.Trigger asChild>{button}</Dialog.Trigger>
      <Dialog.Portal>
        <Dialog.Overlay className="layer-modal fixed inset-0 animate-fade bg-black/38" />
        <Dialog.Content
          aria-describedby={undefined}
          className="layer-modal fixed inset-x-0 bottom-0 flex max-h-[85dvh] animate-dialog flex-col rounded-t-lg bg-float shadow-dialog outline-none"
        >
          <Dialog.Title className="sr-only">Getting set up</Dialog.Title>
          {list}
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
