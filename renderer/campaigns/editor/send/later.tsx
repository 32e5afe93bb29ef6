import { useState } from "react";
import { toast } from "sonner";
import { HOUR_MS } from "../../../../domain/durations.ts";
import { apiClient } from "../../../api/client.ts";
import { PlannedNote } from "../../../records/messages/planned-note.tsx";
import { SecondaryButton } from "../../../ui/button.tsx";
import { confirm } from "../../../ui/confirm.ts";
import { DateTimeField } from "../../../ui/date-time-field.tsx";
import { dateInWords } from "../../../ui/dates.ts";
import { FormField } from "../../../ui/form.tsx";
import { holdUnclearText } from "../../../ui/held-form.tsx";
import type { CampaignSender } from "../sender.ts";
import { useEditor } from "../use-editor.ts";
import { unfinishedParts } from "./unfinished-parts.ts";
import { useAction } from "./use-action.ts";

export const timeInWords = (at: string): string =>
  dateInWords(at, { dateStyle: "medium", timeStyle: "short" });

/** In seconds. The campaign has to be scheduled before its time comes. */
const MIN_SECONDS_AHEAD = 30;

interface SendLaterProps {
  at: string | null;
  allowed: boolean;
  sender: CampaignSender | null;
}

export function SendLater({ at, allowed, sender }: SendLaterProps) {
  const { campaign, draft } = useEditor();
  const { busy, run } = useAction();
  const [time, setTime] = useState<string | null>(null);
  const [isOpen, setOpen] = useState(false);

  function open() {
    setTime(at ?? new Date(Date.now() + HOUR_MS).toISOString());
    setOpen(true);
  }
  async function plan() {
    if (holdUnclearText()) return;
    if (!time) return toast.error("Pick a valid date and time.");
    const seconds = Math.floor(Date.parse(time) / 1_000);
    if (seconds <= Math.floor(Date.now() / 1_000) + MIN_SECONDS_AHEAD) {
      return toast.error("Pick a time at least 30 seconds in the future.");
    }
    const unfinished = unfinishedParts(draft, campaign.channel, sender);
    const isSure = await confirm({
      title: `Schedule "${draft.name}" like this?`,
      body: unfinished.join("\n\n"),
      confirmLabel: "Schedule",
      danger: false,
      skip: unfinished.length === 0,
    });
    if (!isSure) return;
    run("plan", "Schedule failed.", async (version) => {
      await apiClient.campaigns.schedule(campaign.id, seconds, version);
      setOpen(false);
      return `Scheduled for ${timeInWords(time)}.`;
    });
  }

  if (!isOpen) {
    return (
      <SecondaryButton disabled={!allowed} onClick={open}>
        {at ? "Change time" : "Schedule for later…"}
      </SecondaryButton>
    );
  }
  return (
    <div className="flex flex-col gap-2">
      <FormField label="Send at">
        <DateTimeField needsTime value={time} disabled={busy !== null} onChange={setTime} />
      </FormField>
      <PlannedNote maxDelay="twelve hours" />
      <div className="grid grid-cols-[1fr_auto] gap-2">
        <SecondaryButton disabled={!allowed || busy !== null} onClick={plan}>
          {busy ? (at ? "Saving…" : "Scheduling…") : at ? "Save new time" : "Confirm schedule"}
        </SecondaryButton>
        <SecondaryButton disabled={busy !== null} onClick={() => setOpen(false)}>
          Back
        </SecondaryButton>
      </div>
    </div>
  );
}
