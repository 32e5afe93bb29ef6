/** The campaign that is open: as it is stored, as it is written, and what is done with it. */
import { createContext, useContext, useEffect, useRef, useState } from "react";
import { toast } from "sonner";
import {
  type Campaign,
  type CampaignChannel,
  EDITABLE_STATUSES,
} from "../../../domain/api/campaigns/campaigns.ts";
import { apiClient } from "../../api/client.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { useUnsavedChanges } from "../../ui/unsaved.ts";
import { autosave, type SaveState } from "./autosave.ts";
import { bodyOf, type Draft, draftOf } from "./draft.ts";
import { useLiveCounts } from "./live.ts";

export type Editor = ReturnType<typeof useNewEditor>;

export const EditorContext = createContext<Editor | null>(null);

export function useEditor(): Editor {
  const editor = useContext(EditorContext);
  if (!editor) throw new Error("There is no campaign around this.");
  return editor;
}

export const NOT_SAVED =
  "Your last change didn’t save. Fix that before sending — otherwise the older version would go out.";

export function useNewEditor(stored: Campaign) {
  const [campaign, setCampaign] = useState(stored);
  const [draft, setDraft] = useState(() => draftOf(stored));
  const [saveState, setSaveState] = useState<SaveState>("idle");
  const { id } = stored;
  const now = useRef({ draft, campaign });
  now.current.campaign = campaign;

  const [saver] = useState(() =>
    autosave<Draft>(
      (value) => apiClient.campaigns.update(id, bodyOf(value)),
      (state, failure) => {
        setSaveState(state);
        if (state === "error") toast.error(`Not saved — ${cleanErrorMessage(failure)}`);
      },
    ),
  );
  useUnsavedChanges(saveState === "error", saver.drop);
  useEffect(() => {
    const leave = async () => {
      if (await saver.flush()) return;
      toast.error("Your last change to the campaign may not have saved.");
    };
    window.addEventListener("beforeunload", leave);
    return () => {
      window.removeEventListener("beforeunload", leave);
      leave();
    };
  }, [saver]);

  const isEditable = (of: Campaign) => EDITABLE_STATUSES.includes(of.status);

  const [actions] = useState(() => ({
    edit(change: (draft: Draft) => Draft) {
      // A picture may arrive after the campaign has gone out.
      if (!isEditable(now.current.campaign)) return;
      now.current.draft = change(now.current.draft);
      setDraft(now.current.draft);
      saver.change(now.current.draft);
    },

    /** Whatever goes out or is copied is what stands on the page. */
    async saved(): Promise<void> {
      if (!(await saver.flush())) throw new Error(NOT_SAVED);
    },

    /** Once the campaign is gone, so are its changes. */
    forget: saver.drop,

    /** Reads the campaign anew, and leaves alone what was written meanwhile. */
    async refresh(): Promise<void> {
      const before = now.current.draft;
      const { campaign: read } = await apiClient.campaigns.get(id);
      setCampaign(read);
      if (!saver.isSettled() || now.current.draft !== before) return;
      const fresh = draftOf(read);
      // The same letter made of other objects would be drawn anew, and lose its chosen block; and the versions of a test
      // that was switched off stand only here.
      if (JSON.stringify(bodyOf(fresh)) === JSON.stringify(bodyOf(before))) return;
      now.current.draft = fresh;
      setDraft(fresh);
    },

    async switchChannel(channel: CampaignChannel): Promise<void> {
      const before = now.current.campaign.channel;
      const show = (shown: CampaignChannel) => setCampaign((old) => ({ ...old, channel: shown }));
      show(channel);
      try {
        await apiClient.campaigns.update(id, { channel });
      } catch (failure) {
        show(before);
        toast.error(cleanErrorMessage(failure, "Could not switch channel."));
      }
    },
  }));

  const { isLive, polls } = useLiveCounts(campaign, setCampaign);
  return {
    campaign,
    draft,
    saveState,
    editable: isEditable(campaign),
    isLive,
    /** Grows with each look at the counts. */
    polls,
    ...actions,
  };
}
