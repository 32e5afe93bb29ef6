import { Download, Ellipsis, FileText, LoaderCircle } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import type { EmailAttachment } from "../../../bridge/contract/email.ts";
import { apiClient } from "../../api/client.ts";
import { IconButton, SecondaryButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { countOf } from "../../ui/counts.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { IconTile } from "../../ui/icon.tsx";
import { Menu } from "../../ui/menu.tsx";
import { formatByteSize } from "../../ui/sizes.ts";
import { useLoad } from "../../ui/use-load.ts";

export function AttachmentList({ messageId }: { messageId: string }) {
  const files = useLoad(() => apiClient.email.listAttachments(messageId), [messageId]);
  if (files.state === "loading") return <p className="mt-4 text-muted">Loading attachments…</p>;
  if (files.state === "failed" || files.value.length === 0) return null;
  return (
    <section className="@container mt-4" aria-label="Attachments">
      <h3 className="mb-2 font-medium text-second text-small">
        {countOf(files.value.length, "attachment")}
      </h3>
      <ul className="grid @min-[560px]:grid-cols-2 gap-3">
        {files.value.map((file) => (
          <AttachmentItem
            key={file.id}
            attachment={file}
            onChanged={(changed) =>
              files.change((all) =>
                all.map((existing) => (existing.id === changed.id ? changed : existing)),
              )
            }
          />
        ))}
      </ul>
    </section>
  );
}

interface AttachmentItemProps {
  attachment: EmailAttachment;
  onChanged: (attachment: EmailAttachment) => void;
}

const SPINS = "[&>svg]:animate-spin";

const NOTES: Record<string, string | undefined> = {
  too_large: " · too large to download (over 25 MB)",
  failed: " · download failed",
};

function AttachmentItem({ attachment, onChanged }: AttachmentItemProps) {
  const { id, filename, size_bytes: size, download_status: status, local_path } = attachment;
  const [isBusy, setBusy] = useState(false);
  const isDownloaded = Boolean(local_path) && status === "downloaded";

  async function act(action: () => Promise<void>, fallback: string) {
    setBusy(true);
    try {
      await action();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, fallback));
    } finally {
      setBusy(false);
    }
  }
  async function download() {
    onChanged(await apiClient.email.downloadAttachment(id));
    toast("Downloaded.");
  }
  async function open() {
    const { revealed } = await apiClient.email.openAttachment(id);
    if (!revealed) return;
    toast("This file type can run programs, so it was shown in its folder instead of opened.");
  }
  async function save() {
    const path = await apiClient.email.saveAttachmentAs(id);
    if (path) toast(`Saved to ${path.split(/[/\\]/).at(-1)}.`);
  }

  return (
    <li className="flex min-h-12 min-w-0 items-center gap-2.5 rounded-md border border-edge px-2 py-1.5">
      <IconTile icon={FileText} size={32} colour="neutral" />
      <div className="min-w-0 flex-1">
        <p title={filename} className="truncate font-medium">
          {filename}
        </p>
        <p className="text-muted text-small">
          {size === null ? "—" : formatByteSize(size)}
          {NOTES[status ?? ""]}
        </p>
      </div>
      {status !== "too_large" && !isDownloaded && (
        <SecondaryButton
          size="sm"
          icon={isBusy ? LoaderCircle : Download}
          disabled={isBusy}
          className={classes(isBusy && SPINS)}
          onClick={() => act(download, "Download failed")}
        >
          {isBusy ? "Downloading…" : "Download"}
        </SecondaryButton>
      )}
      {isDownloaded && (
        <>
          <SecondaryButton
            size="sm"
            icon={isBusy ? LoaderCircle : undefined}
            disabled={isBusy}
            className={classes(isBusy && SPINS)}
            onClick={() => act(open, "Could not open attachment.")}
          >
            Open
          </SecondaryButton>
          <Menu
            align="end"
            trigger={
              <IconButton
                size={28}
                icon={Ellipsis}
                label="More attachment actions"
                disabled={isBusy}
                className="-ml-1"
              />
            }
            items={[
              { label: "Save as…", icon: Download, onClick: () => act(save, "Save failed.") },
            ]}
          />
        </>
      )}
    </li>
  );
}
