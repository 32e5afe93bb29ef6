/** At the foot of settings that are saved together. It stays in sight while they scroll. */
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
  return (
    <footer className="sticky bottom-0 -mb-5 flex items-center gap-2 border-line border-t bg-sheet py-3">
      <PrimaryButton disabled={disabled} loading={saving}>
        Save changes
      </PrimaryButton>
      {isChanged && !saving && <SecondaryButton onClick={onDiscard}>Discard</SecondaryButton>}
      {isChanged && <span className="ml-2 text-muted">You have unsaved changes.</span>}
    </footer>
  );
}
