import { ArrowLeft, Workflow } from "lucide-react";
import type { ReactNode } from "react";
import { Link } from "react-router";
import { useWayBack } from "../../records/page/way-back.ts";
import { classes } from "../../ui/classes.ts";
import { StatusPill } from "../../ui/pill.tsx";
import { CampaignStatusPill, CHANNELS } from "../status.tsx";
import { listOf } from "./actions.tsx";
import type { SaveState } from "./autosave.ts";
import { useEditor } from "./use-editor.ts";

const SAVE_WORDS: Record<SaveState, string> = {
  idle: "",
  saving: "Saving…",
  saved: "Saved",
  error: "Not saved",
};

interface EditorHeaderProps {
  /** Buttons that open the panels if there is no column for them. */
  parts: ReactNode;
}

export function EditorHeader({ parts }: EditorHeaderProps) {
  const { campaign, draft, isLive, saveState } = useEditor();
  const { link } = useWayBack(listOf(campaign).to);
  const isSeries = draft.send_mode === "drip";
  const kind = isSeries ? { label: "Drip", icon: Workflow } : CHANNELS[campaign.channel];
  return (
    <header
      className={classes(
        "sticky top-0 z-40 flex h-(--builder-top) items-center gap-x-3 gap-y-2 border-b bg-sheet px-(--content-inset) max-md:flex-col max-md:items-stretch max-md:justify-center",
        parts ? "border-line" : "border-transparent",
      )}
    >
      <div className="flex min-w-0 flex-1 items-center gap-3 max-md:flex-none">
        <Link
          {...link}
          aria-label="Back to campaigns"
          title="Back to campaigns"
          className="-ml-2 flex size-8 shrink-0 items-center justify-center rounded-md hover:bg-fill"
        >
          <ArrowLeft size={14} />
        </Link>
        <CampaignName />
        <span className="flex shrink-0 items-center gap-2 *:*:h-5.5! *:*:px-2.5! *:*:text-small! *:flex">
          <span className={classes("max-md:hidden!", parts && "max-xl:hidden!")}>
            <StatusPill>
              <kind.icon size={12} className="mr-1.5" />
              {kind.label}
            </StatusPill>
          </span>
          <CampaignStatusPill of={campaign} />
        </span>
        {isLive && (
          <span
            title="Counts update on their own while this sends"
            className="flex items-center gap-1.5 font-medium text-small text-success"
          >
            <span className="size-1.5 animate-breathe rounded-full bg-success" />
            Live
          </span>
        )}
        <span
          role="status"
          className={classes(
            "ml-auto min-w-13 shrink-0 text-right text-small max-md:min-w-0",
            saveState === "error" ? "text-danger" : "text-muted",
          )}
        >
          {SAVE_WORDS[saveState]}
        </span>
      </div>
      {parts && <span className="flex shrink-0 items-center gap-2">{parts}</span>}
    </header>
  );
}

const UNNAMED = "Untitled campaign";

function CampaignName() {
  const { draft, edit, editable } = useEditor();
  const rename = (name: string) => edit((old) => ({ ...old, name }));
  return (
    <h1 className="-ml-4 min-w-0">
      <input
        type="text"
        aria-label="Campaign name"
        placeholder={UNNAMED}
        value={draft.name}
        disabled={!editable}
        maxLength={200}
        onChange={({ target }) => rename(target.value)}
        // Without a name, nobody would find the campaign again.
        onBlur={() => !draft.name.trim() && rename(UNNAMED)}
        className="field-sizing-content h-9 max-w-full text-ellipsis rounded-md border border-transparent bg-transparent px-2 text-title outline-none transition-colors not-disabled:hover:bg-quiet focus:border-ink focus:bg-sheet! focus:shadow-focus"
      />
    </h1>
  );
}
