/** At the foot of settings that are saved together. It stays in sight while they scroll. */
import { Check } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { PrimaryButton, SecondaryButton } from "../ui/button.tsx";

interface SaveBarProps {
  isChanged: boolean;
  saving: boolean;
  onDiscard: () => void;
  /** Nothing was changed, and yet there is something to confirm; or it can't be saved now. */
  disabled?: boolean;
}

/** Its form saves. */
export function SaveBar({ isChanged, saving, onDiscard, disabled = !isChanged }: SaveBarProps) {
  const { isSaved, forget } = useSaved(saving, disabled && !isChanged);
  function discard() {
    forget();
    onDiscard();
  }
  return (
    <footer className="sticky bottom-0 -mb-5 flex items-center gap-2 border-line border-t bg-sheet py-3">
      <PrimaryButton disabled={disabled} loading={saving}>
        Save changes
      </PrimaryButton>
      {isChanged && !saving && <SecondaryButton onClick={discard}>Discard</SecondaryButton>}
      {isChanged && <span className="ml-2 text-muted">You have unsaved changes.</span>}
      <span role="status" className="ml-2 text-muted">
        {isSaved && (
          <>
            <Check size={14} className="-mt-0.5 mr-1 inline" />
            Saved
          </>
        )}
      </span>
    </footer>
  );
}

/** Whether a save has left nothing to be saved, until something is changed again. It may take several requests. */
function useSaved(saving: boolean, isSettled: boolean) {
  const wasAsked = useRef(false);
  const [isSaved, setSaved] = useState(false);
  useEffect(() => {
    if (saving) wasAsked.current = true;
    const isDone = !saving && isSettled;
    setSaved(isDone && wasAsked.current);
    if (isDone) wasAsked.current = false;
  }, [saving, isSettled]);
  return {
    isSaved,
    forget() {
      wasAsked.current = false;
    },
  };
}
