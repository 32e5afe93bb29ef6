import { createContext, useContext, useEffect, useRef, useState } from "react";
import { toast } from "sonner";
import { rulesOf } from "../../../domain/api/campaigns/audience.ts";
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
import { bodyOf, type CampaignDraft, changesIn, draftOf, fieldsOf, withTheirs } from "./draft.ts";
import { useLiveCounts } from "./live.ts";

export type Editor = ReturnType<typeof useEditorState>;

export const EditorContext = createContext<Editor | null>(null);

export function useEditor(): Editor {
  const editor = useContext(EditorContext);
  if (!editor) throw new Error("useEditor has to be called inside the page of a campaign.");
  return editor;
}

export const NOT_SAVED =
  "Your last change didn’t save. Fix that before sending — otherwise the older version would go out.";

/** The open editors by campaign id. A late change, such as an undo, goes to the editor that is open by then. */
const openEditors = new Map<string, (change: (draft: CampaignDraft) => CampaignDraft) => void>();

/** Returns the fields that decide what is sent, and to whom. */
const sentFields = (campaign: Campaign) => {
  const { channel, content, steps, ab_test_config, audience_filter, sending_window } = campaign;
  const { send_mode, enrolment_mode } = campaign;
  const how = { channel, send_mode, enrolment_mode, sending_window };
  // Workflows add people to an ongoing campaign at any time.
  const audience = enrolment_mode === "ongoing" ? rulesOf(audience_filter) : audience_filter;
  return { ...how, content, steps, ab_test_config, audience };
};

export function useEditorState(stored: Campaign) {
  const [campaign, setCampaign] = useState(stored);
  const [draft, setDraft] = useState(() => draftOf(stored));
  const [saveState, setSaveState] = useState<SaveState>("idle");
  const [theirs, setTheirs] = useState<CampaignBody | null>(null);
  const { id } = stored;
  const latest = useRef({ draft, campaign, start: { stored, draft } });
  latest.current.campaign = campaign;

  const [saver] = useState(() =>
    autosave<CampaignDraft>(
      async (value) => {
        const { start } = latest.current;
        const changes = changesIn(value, start);
        if (!changes) return;
        const { campaign: saved } = await apiClient.campaigns.update(id, changes);
        const stored = { ...start.stored, ...fieldsOf(saved, changes) };
        latest.current.start = { stored, draft: value };
      },
      (state, failure) => {
        setSaveState(state);
        // The conflict is over. Both users may have typed the same.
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
    edit(change: (draft: CampaignDraft) => CampaignDraft): void {
      const present = openEditors.get(id);
      if (present && present !== actions.edit) {
        present(change);
        return;
      }
      // An upload may end after the campaign was sent.
      if (!isEditable(latest.current.campaign)) return;
      latest.current.draft = change(latest.current.draft);
      setDraft(latest.current.draft);
      saver.change(latest.current.draft);
      // The editor is closed. Save at once, because reopening it loads the stored campaign.
      if (!present) void saver.flush();
    },

    /** After a conflict, nothing is saved until the user has chosen. */
    choose(whose: "mine" | "theirs", present: CampaignBody) {
      const { start, draft: mine } = latest.current;
      const stored = { ...start.stored, ...present };
      latest.current.start = { stored, draft: withTheirs(start.draft, stored, present) };
      setTheirs(null);
      actions.edit(() => (whose === "mine" ? mine : withTheirs(mine, stored, present)));
    },

    /**
     * Saves the draft, and returns the version of the campaign. Fails if the page doesn't show what is stored, because
     * then something else would be sent or copied.
     */
    async saveNow(): Promise<string> {
      if (!(await saver.flush())) throw new Error(NOT_SAVED);
      const { campaign: read } = await apiClient.campaigns.get(id);
      const { channel, audience_filter } = latest.current.campaign;
      const shown = { ...latest.current.start.stored, channel, audience_filter };
      if (isSame(sentFields(read), sentFields(shown))) return read.updated_at;
      await actions.refresh();
      throw new Error(
        "Somebody else has changed this campaign since. Look at what it says now, then go on.",
      );
    },

    /** Drops unsaved changes after the campaign was deleted. */
    forget: saver.drop,

    /** Loads the campaign again, but keeps what was typed meanwhile. */
    async refresh(): Promise<void> {
      const before = latest.current.draft;
      const { campaign: read } = await apiClient.campaigns.get(id);
      setCampaign(read);
      if (!saver.isSettled() || latest.current.draft !== before) return;
      const fresh = draftOf(read);
      // If nothing has changed, keep the same objects. New ones would be drawn again and lose the selected block, and a
      // test that was turned off would lose its variants.
      if (JSON.stringify(bodyOf(fresh)) === JSON.stringify(bodyOf(before))) return;
      latest.current.start = { stored: read, draft: fresh };
      latest.current.draft = fresh;
      setDraft(fresh);
    },

    async switchChannel(channel: CampaignChannel): Promise<void> {
      const before = latest.current.campaign.channel;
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
    /** Somebody else's changes that conflict with those of the user. */
    theirs,
    editable: isEditable(campaign),
    isLive,
    /** Counts up whenever the numbers were loaded again. */
    polls,
    ...actions,
  };
}
