import { useState } from "react";
import { toast } from "sonner";
import type { FileOwner, RecordFile } from "../../domain/api/files.ts";
import { apiClient } from "../api/client.ts";
import { changedMeanwhile, changedNote } from "../records/form/changed-meanwhile.ts";
import { confirm } from "../ui/confirm.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { prepareAttachment, readFileAsDataUrl } from "../ui/media.ts";
import { formatByteSize } from "../ui/sizes.ts";

const MAX_RECORD_FILE_BYTES = 20 * 1024 * 1024;
/** Uploads from this size on take so long that a message shows it. */
const LARGE_BYTES = 8 * 1024 * 1024;

export type FileWork = ReturnType<typeof useFileWork>;

export function useFileWork(owner: { kind: FileOwner; id: string }, reload: () => void) {
  /** The message while files are added, otherwise null. */
  const [progress, setProgress] = useState<string | null>(null);
  const [busyId, setBusyId] = useState<string | null>(null);
  const [withoutThumb, setWithoutThumb] = useState<ReadonlySet<string>>(new Set());
  const [madeThumbs, setMadeThumbs] = useState<ReadonlySet<string>>(new Set());

  async function addOne(file: File): Promise<void> {
    if (file.size === 0) throw new Error(`${file.name} is empty`);
    const prepared = await prepareAttachment(file);
    const { blob, name, contentType, thumbDataUrl, pictureNotShown } = prepared;
    if (blob.size > MAX_RECORD_FILE_BYTES) throw new Error(`${file.name} is over 20 MB.`);
    if (blob.size > LARGE_BYTES) setProgress(`Sending ${formatByteSize(blob.size)}…`);
    await apiClient.recordFiles.add({
      entity_type: owner.kind,
      entity_id: owner.id,
      name,
      content_type: contentType,
      data_b64: await readFileAsDataUrl(blob).catch(() => {
        throw new Error(`${file.name} can't be read. Of a folder, add the files in it.`);
      }),
      ...(thumbDataUrl && { thumb_b64: thumbDataUrl }),
    });
    if (pictureNotShown) {
      toast.info(
        `${file.name} was added as a file, with no preview. This computer can't open that kind of picture; a JPEG or PNG copy will show.`,
        { duration: 9000 },
      );
    }
  }

  async function runBusy(id: string, work: () => Promise<void>, failed: string): Promise<void> {
    setBusyId(id);
    try {
      await work();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, failed));
    } finally {
      setBusyId(null);
    }
  }

  return {
    progress,
    busyId,
    async add(files: readonly File[]) {
      if (files.length === 0) return;
      for (const [index, file] of files.entries()) {
        setProgress(files.length > 1 ? `Adding ${index + 1} of ${files.length}…` : "Adding…");
        await addOne(file).catch((failure) =>
          toast.error(cleanErrorMessage(failure, `Could not add ${file.name}`)),
        );
      }
      setProgress(null);
      reload();
    },
    save: ({ id, name }: RecordFile) =>
      runBusy(
        id,
        async () => {
          if (await apiClient.recordFiles.save(id, name)) toast.success("Saved");
        },
        "Could not save the file",
      ),
    /** Returns whether the file has the typed name now. */
    async rename({ id, name: before }: RecordFile, typed: string): Promise<boolean> {
      const name = typed.trim();
      if (!name || name === before) return true;
      try {
        await apiClient.recordFiles.rename(id, name, { name: before });
      } catch (failure) {
        const present = changedMeanwhile<{ name: string }>(failure);
        const description = present ? changedNote(present.name) : cleanErrorMessage(failure);
        toast.error("Could not rename it", { description });
        reload();
        return false;
      }
      reload();
      return true;
    },
    async remove({ id, name }: RecordFile) {
      const question = {
        title: `Delete ${name}?`,
        body: "The file is deleted for good; it isn't kept in Recently deleted.",
        confirmLabel: "Delete",
        danger: true,
      };
      if (!(await confirm(question))) return;
      await runBusy(
        id,
        async () => {
          await apiClient.recordFiles.remove(id);
          reload();
        },
        "Could not delete it",
      );
    },
    /** Videos without a thumbnail get one while somebody watches them. */
    noteMissingThumb: (id: string) => setWithoutThumb((ids) => new Set(ids).add(id)),
    wantsThumb: (id: string) => withoutThumb.has(id) && !madeThumbs.has(id),
    async makeThumb(id: string, picture: string) {
      await apiClient.recordFiles.setThumb(id, picture);
      setMadeThumbs((ids) => new Set(ids).add(id));
    },
    madeThumbs,
  };
}
