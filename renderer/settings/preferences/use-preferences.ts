/** The preferences as they are stored and as they are being changed. */
import { useEffect, useState } from "react";
import { toast } from "sonner";
import { isEmailAddress } from "../../../domain/email-text.ts";
import { useChange } from "../../records/form/use-change.ts";
import { readDraft, writeDraft } from "../../stores/drafts.ts";
import { loadHomeCurrency } from "../../stores/home-currency.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { useUnsavedChanges } from "../../ui/unsaved.ts";
import { changesOf, type Preferences, saveHere, saveProfile } from "./stored.ts";

/** The name of what was changed and not saved, which outlives the program. */
const KEPT = "preferences";

export interface Draft {
  draft: Preferences;
  set: (key: keyof Preferences, value: string) => void;
}

interface PreferencesForm extends Draft {
  isChanged: boolean;
  saving: boolean;
  save: () => Promise<void>;
  discard: () => void;
}

export function usePreferences(initial: Preferences): PreferencesForm {
  const [stored, setStored] = useState(initial);
  const [draft, setDraft] = useState(() => ({ ...initial, ...readDraft<object>(KEPT) }));
  const [saving, setSaving] = useState(false);
  const changes = changesOf(stored, draft);
  const change = useChange(stored);

  const isChanged = Object.keys(changes).length > 0;
  useEffect(() => {
    const left = changesOf(stored, draft);
    writeDraft(KEPT, Object.keys(left).length > 0 ? left : null);
  }, [stored, draft]);
  function discard() {
    writeDraft(KEPT, null);
    setDraft(stored);
  }
  useUnsavedChanges(isChanged, discard);

  /** Takes over what was stored, but for what has been typed on since. */
  function settle(saved: Partial<Preferences>) {
    setStored((now) => ({ ...now, ...saved }));
    setDraft((now) => ({ ...now, ...saved, ...changesOf(draft, now) }));
  }

  async function save() {
    if (changes.email && !isEmailAddress(changes.email.trim())) {
      toast.error("Your reply-to address is not an email address.");
      return;
    }
    setSaving(true);
    try {
      settle(await saveHere(changes, change));
      settle(await saveProfile(changes, change));
      // It follows from where the shop is, until somebody chooses one.
      if (changes.country || changes.timezone) void loadHomeCurrency();
      toast("Changes saved.");
    } catch (failure) {
      toast.error("Failed to save changes.", { description: cleanErrorMessage(failure) });
    }
    setSaving(false);
  }

  return {
    draft,
    set: (key, value) => setDraft((now) => ({ ...now, [key]: value })),
    isChanged,
    saving,
    save,
    discard,
  };
}
