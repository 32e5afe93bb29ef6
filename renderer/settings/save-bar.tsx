import { Check } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { PrimaryButton, SecondaryButton } from "../ui/button.tsx";

interface SaveBarProps {
  isChanged: boolean;
  saving: boolean;
  onDiscard: () => void;
  /** By default, the button is disabled until the user changes something. */
  disabled?: boolean;
}

/** The main button submits the form around the bar. */
export function SaveBar({ isChanged, saving, onDiscard, disabled = !isChanged }: SaveBarProps) {
  const { isSaved, forget } = useSavedNote(saving, disabled && !isChanged);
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

/** Shows "Saved" after a save, until the next change. A save may take several requests, so waits for the last one. */
function useSavedNote(saving: boolean, isUnchanged: boolean) {
  const wasSaving = useRef(false);
  const [isSaved, setSaved] = useState(false);
  useEffect(() => {
    if (saving) wasSaving.current = true;
    const isDone = !saving && isUnchanged;
    setSaved(isDone && wasSaving.current);
    if (isDone) wasSaving.current = false;
  }, [saving, isUnchanged]);
  return {
    isSaved,
    forget() {
      wasSaving.current = false;
    },
  };
}
