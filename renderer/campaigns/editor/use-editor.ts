/** The campaign that is open: as it is stored, as it is written, and what is done with it. */
import { createContext, useContext, useEffect, useRef, useState } from "react";
import { toast } from "sonner";
import {
  type Campaign,
  type CampaignBody,
  type CampaignChannel,
  EDITABLE_STATUSES,
} from "../../../domain/api/campaigns/campaigns.ts";
import { isSame } from "../../../domain/changes.ts";
import { apiClient } from "../../api/client.ts";
import { changedMeanwhile } from "../../records/form/changed-meanwhile.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { useUnsavedChanges } from "../../ui/unsaved.ts";
import { autosave, type SaveState } from "./autosave.ts";
import { bodyOf, changesIn, type Draft, draftOf, fieldsOf, withTheirs } from "./draft.ts";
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

/** By their campaigns. What comes late, such as an undo, is done in the one that is open by then. */
const openEditors = new Map<string, (change: (draft: Draft) => Draft) => void>();

/** What people get, and who. */
const sentOf = (campaign: Campaign) => {
  const { channel, content, steps, ab_test_config, audience_filter, sending_window } = campaign;
  const { send_mode, enrolment_mode } = campaign;
  const how = { channel, send_mode, enrolment_mode, sending_window };
  return { ...how, content, steps, ab_test_config, audience_filter };
};

export function useNewEditor(stored: Campaign) {
  const [campaign, setCampaign] = useState(stored);
  const [draft, setDraft] = useState(() => draftOf(stored));
  const [saveState, setSaveState] = useState<SaveState>("idle");
  const [theirs, setTheirs] = useState<CampaignBody | null>(null);
  const { id } = stored;
  const now = useRef({ draft, campaign, start: { stored, draft } });
  now.current.campaign = campaign;

  const [saver] = useState(() =>
    autosave<Draft>(
      async (value) => {
        const { start } = now.current;
        const changes = changesIn(value, start);
        if (!changes) return;
        const { campaign: saved } = await apiClient.campaigns.update(id, changes);
        const stored = { ...start.stored, ...fieldsOf(saved, changes) };
        now.current.start = { stored, draft: value };
      },
      (state, failure) => {
        setSaveState(state);
        // Both may have come to the same words.
        if (state === "saved") setTheirs(null);
        if (state !== "error") return;
        const present = changedMeanwhile<CampaignBody>(failure);
        setTheirs(present);
        if (!present) toast.error(`Not saved — ${cleanErrorMessage(failure)}`);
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
    edit(change: (draft: Draft) => Draft): void {
      const present = openEditors.get(id);
      if (present && present !== actions.edit) {
        present(change);
        return;
      }
      // A picture may arrive after the campaign has gone out.
      if (!isEditable(now.current.campaign)) return;
      now.current.draft = change(now.current.draft);
      setDraft(now.current.draft);
      saver.change(now.current.draft);
      // Whoever comes back to the page reads what is stored.
      if (!present) void saver.flush();
    },

    /** Where somebody else has changed the same, nothing is saved before the user has chosen. */
    choose(whose: "mine" | "theirs", present: CampaignBody) {
      const { start, draft: mine } = now.current;
      const stored = { ...start.stored, ...present };
      now.current.start = { stored, draft: withTheirs(start.draft, stored, present) };
      setTheirs(null);
      actions.edit(() => (whose === "mine" ? mine : withTheirs(mine, stored, present)));
    },

    /** Whatever goes out or is copied is what stands on the page. Answers its version. */
    async saved(): Promise<string> {
      if (!(await saver.flush())) throw new Error(NOT_SAVED);
      const { campaign: read } = await apiClient.campaigns.get(id);
      const { channel, audience_filter } = now.current.campaign;
      const shown = { ...now.current.start.stored, channel, audience_filter };
      if (isSame(sentOf(read), sentOf(shown))) return read.updated_at;
      await actions.refresh();
      throw new Error(
        "Somebody else has changed this campaign since. Look at what it says now, then go on.",
      );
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
      now.current.start = { stored: read, draft: fresh };
      now.current.draft = fresh;
      setDraft(fresh);
    },

    async switchChannel(channel: CampaignChannel): Promise<void> {
      const before = now.current.campaign.channel;
      const show = (shown: CampaignChannel) => setCampaign((old) => ({ ...old, channel: shown }));
      show(channel);
      try {
        await apiClient.campaigns.update(id, { channel, before: { channel: before } });
      } catch (failure) {
        show(changedMeanwhile<Pick<Campaign, "channel">>(failure)?.channel ?? before);
        toast.error(cleanErrorMessage(failure, "Could not switch channel."));
      }
    },
  }));

  useEffect(() => {
    openEditors.set(id, actions.edit);
    return () => {
      if (openEditors.get(id) === actions.edit) openEditors.delete(id);
    };
  }, [id, actions]);

  const { isLive, polls } = useLiveCounts(campaign, setCampaign);
  return {
    campaign,
    draft,
    saveState,
    /** What somebody else has changed while it was changed here. */
    theirs,
    editable: isEditable(campaign),
    isLive,
    /** Grows with each look at the counts. */
    polls,
    ...actions,
  };
}
