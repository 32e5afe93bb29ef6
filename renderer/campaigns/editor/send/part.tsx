/** Shows the status of a campaign, and the actions that it allows. */
import { Check } from "lucide-react";
import { hasBegun } from "../../../../domain/api/campaigns/campaigns.ts";
import { apiClient } from "../../../api/client.ts";
import { PrimaryButton, SecondaryButton } from "../../../ui/button.tsx";
import { SideCard } from "../../../ui/card.tsx";
import { confirm } from "../../../ui/confirm.ts";
import { countOf } from "../../../ui/counts.ts";
import { channelOf } from "../../status.tsx";
import type { CampaignSender } from "../sender.ts";
import { NOT_SAVED, useEditor } from "../use-editor.ts";
import { SendLater, timeInWords } from "./later.tsx";
import { TrialWarning } from "./trial-warning.tsx";
import { unfinishedParts } from "./unfinished-parts.ts";
import { useAction } from "./use-action.ts";
import { whoGetsIt } from "./who-gets-it.ts";

export function SendPart({ sender }: { sender: CampaignSender | null }) {
  const { campaign } = useEditor();
  const { status, scheduled_at } = campaign;
  return (
    <SideCard title="Send">
      <div className="flex flex-col gap-2">
        {status === "sent" && (
          <p className="flex items-center gap-2 text-success">
            <Check size={14} /> Sent.
          </p>
        )}
        {status === "sending" && <SendingActions />}
        {status === "scheduled" && scheduled_at && (
          <ScheduledActions at={scheduled_at} sender={sender} />
        )}
        {!["sent", "sending"].includes(status) && !(status === "scheduled" && scheduled_at) && (
          <SendActions sender={sender} />
        )}
      </div>
    </SideCard>
  );
}

const SOON_MS = 60_000;

function SendingActions() {
  const { campaign } = useEditor();
  const { id, enrolment_mode, goes_on_at } = campaign;
  const { busy, run } = useAction();
  const isOngoing = enrolment_mode === "ongoing";
  const isWaiting = goes_on_at && Date.parse(goes_on_at) > Date.now() + SOON_MS;
  return (
    <>
      <p className="text-second">
        {isOngoing ? "Ongoing — taking new people as they match." : "In flight…"}
      </p>
      {isWaiting && (
        <p className="text-second">
          The next message goes <b className="font-semibold text-ink">{timeInWords(goes_on_at)}</b>,
          within the set hours and your daily limit.
        </p>
      )}
      <SecondaryButton
        disabled={busy !== null}
        onClick={() =>
          run("pause", "Pause failed.", async () => {
            await apiClient.campaigns.pause(id);
            return "Paused. Resume any time — nobody is sent to twice.";
          })
        }
      >
        {busy ? "Pausing…" : "Pause sending"}
      </SecondaryButton>
      {isOngoing && <StopButton />}
    </>
  );
}

function ScheduledActions({ at, sender }: { at: string; sender: CampaignSender | null }) {
  const { campaign } = useEditor();
  const { busy, run } = useAction();
  return (
    <>
      <p className="text-second">
        Scheduled for <b className="font-semibold text-ink">{timeInWords(at)}</b>
      </p>
      <SendLater at={at} allowed sender={sender} />
      <SecondaryButton
        disabled={busy !== null}
        onClick={() =>
          run("cancel", "Cancel failed.", async () => {
            await apiClient.campaigns.pause(campaign.id);
            return undefined;
          })
        }
      >
        Cancel schedule
      </SecondaryButton>
    </>
  );
}

function SendActions({ sender }: { sender: CampaignSender | null }) {
  const { campaign, draft, editable, saveState } = useEditor();
  const { id, name, status, enrolment_mode } = campaign;
  const { busy, run } = useAction();
  const channel = channelOf({ ...campaign, ...draft });
  const canSend = channel === "sms" || (sender?.connected && sender.domain_verified) || false;
  const allowed = editable && saveState !== "error" && canSend;

  async function send() {
    const isSure = await confirm({
      title: `Send "${name}" now?`,
      body: [
        "This will dispatch the campaign to your audience immediately. Make sure your content is final — you can't unsend.",
        await whoGetsIt(campaign, draft),
        ...unfinishedParts(draft, campaign.channel, sender),
      ].join("\n\n"),
      confirmLabel: "Send now",
      danger: false,
    });
    if (!isSure) return;
    run("send", "Send failed.", async (version) => {
      const { queued } = await apiClient.campaigns.sendNow(id, version);
      return `Queued ${countOf(queued, "recipient")}.`;
    });
  }

  return (
    <>
      {status === "paused" && <Resume />}
      {status === "paused" && enrolment_mode === "ongoing" && <StopButton />}
      {channel !== "email" && <TrialWarning />}
      {editable && saveState === "error" && <p className="text-danger text-small">{NOT_SAVED}</p>}
      {editable && <Unfinished sender={sender} />}
      <PrimaryButton
        type="button"
        disabled={!allowed}
        loading={busy !== null}
        loadingLabel="Sending…"
        onClick={send}
      >
        Send now
      </PrimaryButton>
      <SendLater at={null} allowed={allowed} sender={sender} />
    </>
  );
}

function Unfinished({ sender }: { sender: CampaignSender | null }) {
  const { campaign, draft } = useEditor();
  return (
    <div className="flex flex-col gap-1 text-small text-warning empty:hidden">
      {unfinishedParts(draft, campaign.channel, sender).map((line) => (
        <p key={line}>{line}</p>
      ))}
    </div>
  );
}

function Resume() {
  const { campaign } = useEditor();
  const { id, scheduled_at } = campaign;
  const { busy, run } = useAction();
  const returnsToSchedule = scheduled_at && !hasBegun(campaign);
  return (
    <>
      <p className="text-second">
        Paused.{" "}
        {returnsToSchedule ? (
          <>
            Resuming returns it to{" "}
            <b className="font-semibold text-ink">{timeInWords(scheduled_at)}</b>.
          </>
        ) : (
          "Resuming continues sending to the remaining audience."
        )}
      </p>
      <SecondaryButton
        disabled={busy !== null}
        onClick={() =>
          run("resume", "Resume failed.", async () => {
            const reply = await apiClient.campaigns.resume(id);
            if (reply.status !== "scheduled") return "Resumed sending.";
            return reply.sends_immediately || !reply.scheduled_at
              ? "Resumed — its send time has passed, so it starts now."
              : `Resumed. Scheduled for ${timeInWords(reply.scheduled_at)}.`;
          })
        }
      >
        {busy ? "Resuming…" : "Resume"}
      </SecondaryButton>
    </>
  );
}

function StopButton() {
  const { campaign } = useEditor();
  const { busy, run } = useAction();
  async function stop() {
    const isSure = await confirm({
      title: "Stop this ongoing campaign?",
      body: "It ends now and shows as Sent. Anyone still queued is dropped; anyone already sent to keeps their place in the history. Nobody can be added to it afterwards.",
      confirmLabel: "Stop campaign",
    });
    if (!isSure) return;
    run("stop", "Stop failed.", async () => {
      const { cancelled } = await apiClient.campaigns.stop(campaign.id);
      if (cancelled === 0) return "Stopped.";
      return `Stopped. ${countOf(cancelled, "queued person", "queued people")} dropped.`;
    });
  }
  return (
    <SecondaryButton disabled={busy !== null} onClick={stop} className="text-danger!">
      {busy ? "Stopping…" : "Stop campaign"}
    </SecondaryButton>
  );
}
