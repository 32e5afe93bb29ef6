/** A form that replaces its row in a list of the settings. */
import { Check, X } from "lucide-react";
import {
  createContext,
  type FormEvent,
  type KeyboardEvent,
  type ReactNode,
  use,
  useRef,
  useState,
} from "react";
import { IconButton, PrimaryButton, SecondaryButton } from "../ui/button.tsx";

const IsSaving = createContext(false);

interface RowFormProps {
  /** If this returns true, the form closes, unless the user has typed more meanwhile. */
  onSubmit: () => boolean | Promise<boolean>;
  onClose: () => void;
  /** Replaces `onClose` for Escape, for example to ask before typed text is discarded. */
  onEscape?: () => void;
  children: ReactNode;
}

export function RowForm({ onSubmit, onClose, onEscape = onClose, children }: RowFormProps) {
  const form = useRef<HTMLFormElement>(null);
  const [isSaving, setSaving] = useState(false);
  const hasChanged = useRef(false);
  async function submit(event: FormEvent) {
    event.preventDefault();
    if (isSaving) return;
    setSaving(true);
    hasChanged.current = false;
    const isDone = await onSubmit();
    setSaving(false);
    // `form.current` is null if the user has opened the form of another row meanwhile.
    if (isDone && form.current && !hasChanged.current) onClose();
  }
  return (
    <form
      ref={form}
      noValidate
      className="flex min-w-0 flex-1 flex-wrap items-center gap-x-3 gap-y-2 py-1.5"
      onSubmit={submit}
      onInput={() => {
        hasChanged.current = true;
      }}
      onKeyDown={(event: KeyboardEvent) => event.key === "Escape" && onEscape()}
    >
      <IsSaving value={isSaving}>{children}</IsSaving>
    </form>
  );
}

interface RowFormButtonsProps {
  disabled?: boolean;
  onCancel: () => void;
}

export const RowFormButtons = ({ disabled, onCancel }: RowFormButtonsProps) => (
  <span className="flex">
    <IconButton
      type="submit"
      icon={Check}
      label="Save"
      size={28}
      disabled={use(IsSaving) || disabled}
    />
    <IconButton icon={X} label="Cancel" size={28} onClick={onCancel} />
  </span>
);

/** The same buttons with text instead of icons. */
export const RowFormTextButtons = ({ disabled, onCancel }: RowFormButtonsProps) => (
  <span className="flex gap-2">
    <SecondaryButton size="sm" onClick={onCancel}>
      Cancel
    </SecondaryButton>
    <PrimaryButton size="sm" loading={use(IsSaving)} disabled={disabled}>
      Save
    </PrimaryButton>
  </span>
);
