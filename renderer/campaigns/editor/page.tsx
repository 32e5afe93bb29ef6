import { ChevronDown, ChevronRight } from "lucide-react";
import { useCallback, useState } from "react";
import { useParams } from "react-router";
import type { Campaign } from "../../../domain/api/campaigns/campaigns.ts";
import type { ResendStatus } from "../../../domain/api/campaigns/sending.ts";
import { apiClient } from "../../api/client.ts";
import { nullIfMissing, RecordAbsent } from "../../records/page/absent.tsx";
import { BackLink } from "../../records/page/back-link.tsx";
import { SecondaryButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { Callout } from "../../ui/page.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { useMedia } from "../../ui/use-media.ts";
import { useReturn } from "../../ui/use-return.ts";
import { EmailBuilder } from "../builder/index.ts";
import type { RecipientKey } from "../stats/filters.ts";
import { Recipients } from "../stats/recipients.tsx";
import { channelOf } from "../status.tsx";
import { Content } from "./content.tsx";
import { getMessage, withMessage } from "./draft.ts";
import { EditorHeader } from "./header.tsx";
import { type OpenMessage, useOpenMessage } from "./message/open-message.ts";
import { SenderNotice } from "./notices.tsx";
import { PartButtons, PartColumn } from "./parts.tsx";
import { loadSender } from "./sender.ts";
import { EditorContext, useEditor, useEditorState } from "./use-editor.ts";

export function CampaignPage() {
  const { id = "" } = useParams();
  return <ExistingCampaign key={id} id={id} />;
}

function ExistingCampaign({ id }: { id: string }) {
  const load = useLoad(() => nullIfMissing(apiClient.campaigns.get(id)), []);
  if (load.state === "loaded" && load.value) return <Editor stored={load.value.campaign} />;
  return (
    <div className="px-(--content-inset) py-4">
      <BackLink to="/campaigns" label="Campaigns" />
      <RecordAbsent load={load} noun="campaign" list={{ to: "/campaigns", name: "campaigns" }} />
    </div>
  );
}

function Editor({ stored }: { stored: Campaign }) {
  const editor = useEditorState(stored);
  const { campaign, draft, polls, refresh, theirs, choose } = editor;
  const open = useOpenMessage(campaign, draft);
  const hasRecipients = campaign.totals.recipients > 0;
  const [showsContent, setShowsContent] = useState(false);
  const [filter, setFilter] = useState<RecipientKey>("all");
  const sender = useLoad(loadSender, []);
  const senderStatus = sender.state === "loaded" ? sender.value : null;
  const usesEmail = channelOf({ ...campaign, ...draft }) !== "sms" && campaign.status !== "sent";
  const isNarrow = useMedia("(width < 1080px)");

  const isContentOpen = showsContent || !hasRecipients;
  const emailMessage = isContentOpen && open.message?.channel === "email" ? open.message : null;
  const hasColumn = !emailMessage && !isNarrow;
  const refreshQuietly = useCallback(() => void refresh().catch(() => {}), [refresh]);
  // Loads changes from other computers, so that the next save doesn't conflict with them.
  useReturn(refreshQuietly);
  const parts = {
    sender: senderStatus,
    onFigure(key: RecipientKey) {
      setFilter(key);
      document.querySelector("[data-recipients]")?.scrollIntoView({ behavior: "smooth" });
    },
  };
  const Chevron = showsContent ? ChevronDown : ChevronRight;
  return (
    <EditorContext value={editor}>
      <div
        data-fills-sheet
        className="@container-size h-full overflow-y-auto [--builder-top:74px] max-md:[--builder-top:116px]"
      >
        <EditorHeader parts={!hasColumn && <PartButtons {...parts} />} />
        <div className={classes("flex gap-6 px-(--content-inset)", !hasColumn && "pt-4")}>
          <div className="flex min-w-0 flex-1 flex-col gap-4 pb-6">
            {theirs && (
              <div className="sticky top-(--builder-top) z-30 bg-sheet">
                <Callout
                  tone="danger"
                  title="Somebody else has changed this campaign meanwhile, so your last change isn’t saved."
                  action={
                    <>
                      <SecondaryButton onClick={() => choose("theirs", theirs)}>
                        Take theirs
                      </SecondaryButton>
                      <SecondaryButton onClick={() => choose("mine", theirs)}>
                        Keep yours
                      </SecondaryButton>
                    </>
                  }
                />
              </div>
            )}
            {campaign.problem && <Callout tone="danger" title={campaign.problem} />}
            {usesEmail && sender.state === "failed" && (
              <FailureLine onRetry={sender.reload}>
                Couldn’t look whether Resend is connected ({sender.error}).
              </FailureLine>
            )}
            {usesEmail && senderStatus && <SenderNotice sender={senderStatus} />}
            {hasRecipients && (
              <>
                <Recipients
                  campaign={campaign}
                  polls={polls}
                  filter={filter}
                  onFilter={setFilter}
                  onChanged={refreshQuietly}
                />
                <button
                  type="button"
                  aria-expanded={showsContent}
                  onClick={() => setShowsContent(!showsContent)}
                  className="flex h-8 items-center gap-2 self-start rounded-md text-lead"
                >
                  <Chevron size={12} />
                  Campaign content
                </button>
              </>
            )}
            {isContentOpen && <Content open={open} />}
          </div>
          {hasColumn && <PartColumn {...parts} />}
        </div>
        {emailMessage && <MessageBuilder message={emailMessage} defaults={senderStatus} />}
      </div>
    </EditorContext>
  );
}

interface MessageBuilderProps {
  message: OpenMessage;
  defaults: ResendStatus | null;
}

function MessageBuilder({ message: { path, channel }, defaults }: MessageBuilderProps) {
  const { campaign, draft, edit, editable } = useEditor();
  const load = useLoad(() => apiClient.resend.domains(), []);
  const { domains, stale } =
    load.state === "loaded" ? load.value : { domains: [], stale: load.state === "failed" };
  return (
    <EmailBuilder
      key={`${path.step} ${path.variant}`}
      design={getMessage(draft, path, channel)}
      editable={path.variant ? campaign.status === "draft" : editable}
      sender={{ defaults, domains, stale }}
      onChange={(change) => edit((old) => withMessage(old, path, channel, change))}
    />
  );
}
