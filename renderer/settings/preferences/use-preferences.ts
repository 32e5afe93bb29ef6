import { useEffect, useState } from "react";
import { toast } from "sonner";
import { isEmailAddress } from "../../../domain/email-text.ts";
import { useChange } from "../../records/form/use-change.ts";
import { readDraft, writeDraft } from "../../stores/drafts.ts";
import { loadHomeCurrency } from "../../stores/home-currency.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { useUnsavedChanges } from "../../ui/unsaved.ts";
import { changesOf, type Preferences, saveComputerSettings, saveProfile } from "./preferences.ts";

/** Unsaved changes are stored under this name, and are still there after a restart. */
const DRAFT_NAME = "preferences";

export interface PreferencesInput {
  draft: Preferences;
  set: (key: keyof Preferences, value: string) => void;
}

interface PreferencesForm extends PreferencesInput {
  isChanged: boolean;
  saving: boolean;
  save: () => Promise<void>;
  discard: () => void;
}

export function usePreferences(initial: Preferences): PreferencesForm {
  const [stored, setStored] = useState(initial);
  const [draft, setDraft] = useState(() => ({ ...initial, ...readDraft<object>(DRAFT_NAME) }));
  const [saving, setSaving] = useState(false);
  const changes = changesOf(stored, draft);
  const change = useChange(stored);

  const isChanged = Object.keys(changes).length > 0;
  useEffect(() => {
    const unsaved = changesOf(stored, draft);
    writeDraft(DRAFT_NAME, Object.keys(unsaved).length > 0 ? unsaved : null);
  }, [stored, draft]);
  function discard() {
    writeDraft(DRAFT_NAME, null);
    setDraft(stored);
  }
  useUnsavedChanges(isChanged, discard);

  /** Applies the saved values, but keeps what the user has typed since the save began. */
  function applySaved(saved: Partial<Preferences>) {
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
      applySaved(await saveComputerSettings(changes, change));
      applySaved(await saveProfile(changes, change));
      // Until the user chooses a currency, it depends on the country and the time zone.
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
