/** Pictures and videos are tiles, other files are rows. */
import { Plus } from "lucide-react";
import { useRef, useState } from "react";
import type { RecordFile } from "../../domain/api/files.ts";
import { apiClient } from "../api/client.ts";
import { PanelEmpty } from "../records/page/panel.tsx";
import { setContactPhotoFromFile } from "../stores/contact-photos.ts";
import type { PageRecord, RecordPartProps } from "../stores/record-parts.ts";
import { SecondaryButton } from "../ui/button.tsx";
import { classes } from "../ui/classes.ts";
import { FailureLine } from "../ui/failure-line.tsx";
import { formatByteSize } from "../ui/sizes.ts";
import { useFileDrop } from "../ui/use-file-drop.ts";
import { useLoad } from "../ui/use-load.ts";
import { useReturn } from "../ui/use-return.ts";
import { FileRow } from "./file-row.tsx";
import { FileLightbox } from "./lightbox.tsx";
import { RecordFileTile } from "./tile.tsx";
import { type FileWork, useFileWork } from "./use-file-work.ts";

const recordId = (record: PageRecord): string =>
  ("contact" in record && record.contact.id) ||
  ("company" in record && record.company.id) ||
  ("deal" in record && record.deal.id) ||
  "";

export function RecordFilesPanel({ record }: RecordPartProps) {
  const { kind } = record;
  const id = recordId(record);
  const load = useLoad(() => apiClient.recordFiles.list(kind, id), [kind, id]);
  useReturn(load.reload);
  const work = useFileWork({ kind, id }, load.reload);
  const picker = useRef<HTMLInputElement>(null);
  const drop = useFileDrop((files) => void work.add(files));
  const reply = load.state === "loaded" ? load.value : null;

  return (
    <section
      aria-label="Files"
      {...drop.props}
      className={classes(
        // The panel takes the full height, because a file dropped below it would start an import.
        "min-h-full rounded-md",
        drop.isOver && "bg-accent-soft outline-1 outline-accent outline-dashed",
      )}
    >
      <header className="mb-3 flex items-center gap-3 text-second text-small">
        <span className="min-w-0 flex-1">
          {reply &&
            `${formatByteSize(reply.used_bytes)} of ${formatByteSize(reply.quota_bytes)} used across your account · up to 20 MB a file`}
        </span>
        <span role="status">{work.progress}</span>
        <SecondaryButton
          size="sm"
          icon={Plus}
          disabled={work.progress !== null}
          onClick={() => picker.current?.click()}
        >
          Add file
        </SecondaryButton>
        <input
          ref={picker}
          type="file"
          multiple
          aria-label="Files to add"
          className="hidden"
          onChange={async ({ target }) => {
            await work.add([...(target.files ?? [])]);
            target.value = "";
          }}
        />
      </header>
      {load.state === "loading" && <p className="text-muted">Loading…</p>}
      {load.state === "failed" && <FailureLine onRetry={load.reload}>{load.error}</FailureLine>}
      {reply && <Files files={reply.files} record={record} work={work} />}
    </section>
  );
}

interface FilesProps {
  files: readonly RecordFile[];
  record: PageRecord;
  work: FileWork;
}

function Files({ files, record, work }: FilesProps) {
  const [openId, setOpenId] = useState<string | null>(null);
  const media = files.filter((file) => file.is_picture || file.is_video);
  const openIndex = media.findIndex(({ id }) => id === openId);
  if (files.length === 0) {
    return <PanelEmpty>No files yet. Add one, or drop it here.</PanelEmpty>;
  }
  const contactId = record.kind === "contact" ? record.contact.id : null;
  return (
    <>
      {media.length > 0 && (
        <ul className="grid grid-cols-3 gap-2 lg:grid-cols-4">
          {media.map((file) => (
            <li key={file.id}>
              <RecordFileTile
                key={work.madeThumbs.has(file.id) ? "made" : "as sent"}
                file={file}
                onOpen={() => setOpenId(file.id)}
                onNoThumb={work.noteMissingThumb}
              />
            </li>
          ))}
        </ul>
      )}
      <ul className="mt-2">
        {files
          .filter((file) => !media.includes(file))
          .map((file) => (
            <FileRow key={file.id} file={file} work={work} />
          ))}
      </ul>
      {openIndex >= 0 && (
        <FileLightbox
          files={media}
          index={openIndex}
          onIndex={(index) => setOpenId(media[index]?.id ?? null)}
          onClose={() => setOpenId(null)}
          work={work}
          onUseAsPhoto={
            contactId ? (file) => setContactPhotoFromFile(contactId, file.id) : undefined
          }
        />
      )}
    </>
  );
}
