import { ChevronLeft, ChevronRight, Download, Pencil, Trash2, UserRound, X } from "lucide-react";
import { Dialog } from "radix-ui";
import { type KeyboardEvent, useRef, useState } from "react";
import { toast } from "sonner";
import type { RecordFile } from "../../domain/api/files.ts";
import { IconButton, SecondaryButton } from "../ui/button.tsx";
import { formatDateText } from "../ui/dates.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { useFocusReturn } from "../ui/focus.ts";
import { TextInput } from "../ui/input.tsx";
import { stripExtension, thumbnailTime, videoFrameThumbnail } from "../ui/media.ts";
import { formatByteSize } from "../ui/sizes.ts";
import { useRecordFileUrl } from "./use-file-url.ts";
import type { FileWork } from "./use-file-work.ts";

interface FileLightboxProps {
  files: readonly RecordFile[];
  index: number;
  onIndex: (index: number) => void;
  onClose: () => void;
  work: FileWork;
  onUseAsPhoto?: (file: RecordFile) => Promise<void>;
}

export function FileLightbox(props: FileLightboxProps) {
  const { files, index, onIndex, onClose, work, onUseAsPhoto } = props;
  const returnFocus = useFocusReturn();
  const file = files[index];
  if (!file) return null;
  const go = (step: number) => onIndex((index + step + files.length) % files.length);

  function onKeyDown({ key, target }: KeyboardEvent) {
    // The video player and the caption field use the arrow keys themselves.
    if (file?.is_video || target instanceof HTMLInputElement) return;
    if (key === "ArrowRight") go(1);
    if (key === "ArrowLeft") go(-1);
  }
  return (
    <Dialog.Root open onOpenChange={(open) => !open && onClose()}>
      <Dialog.Portal>
        <Dialog.Content
          data-theme="dark"
          aria-modal="true"
          aria-describedby={undefined}
          onCloseAutoFocus={returnFocus}
          onKeyDown={onKeyDown}
          onEscapeKeyDown={(event) => {
            if ((event.target as Element).closest("[data-own-escape]")) event.preventDefault();
          }}
          className="layer-modal fixed inset-0 flex animate-fade flex-col bg-black/92 text-ink outline-none"
        >
          <Dialog.Title className="sr-only">{stripExtension(file.name)}</Dialog.Title>
          {/* While the user edits the caption, nothing else can be done with the file. */}
          <header className="flex h-14 shrink-0 items-center gap-1 px-4 has-[form]:[&>button:not(:last-child)]:hidden">
            <Caption
              key={file.id}
              file={file}
              position={`${index + 1} of ${files.length}`}
              work={work}
            />
            {onUseAsPhoto && file.is_picture && (
              <PhotoButton file={file} onUseAsPhoto={onUseAsPhoto} />
            )}
            <IconButton icon={Download} label="Save a copy" onClick={() => work.save(file)} />
            <IconButton icon={Trash2} label="Delete" onClick={() => work.remove(file)} />
            <IconButton icon={X} label="Close" onClick={onClose} />
          </header>
          <div className="flex min-h-0 flex-1 items-center gap-2 px-2 pb-4">
            {files.length > 1 && (
              <IconButton icon={ChevronLeft} label="Previous" onClick={() => go(-1)} />
            )}
            <Stage key={file.id} file={file} work={work} onClose={onClose} />
            {files.length > 1 && (
              <IconButton icon={ChevronRight} label="Next" onClick={() => go(1)} />
            )}
          </div>
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

interface CaptionProps {
  file: RecordFile;
  position: string;
  work: FileWork;
}

function Caption({ file, position, work }: CaptionProps) {
  const name = stripExtension(file.name);
  /** The extension of a picture or video stays when its caption changes. */
  const extension = file.name.slice(name.length);
  const [typed, setTyped] = useState<string | null>(null);
  if (typed !== null) {
    return (
      <form
        className="mr-auto flex w-100 gap-2"
        onSubmit={async (event) => {
          event.preventDefault();
          const next = typed.trim();
          if (!next || (await work.rename(file, next + extension))) setTyped(null);
        }}
      >
        <TextInput
          autoFocus
          aria-label="Caption"
          maxLength={150}
          value={typed}
          onChange={({ target }) => setTyped(target.value)}
          data-own-escape
          onKeyDown={({ key }) => key === "Escape" && setTyped(null)}
        />
        <SecondaryButton type="submit">Save</SecondaryButton>
      </form>
    );
  }
  return (
    <button
      type="button"
      title="Change the caption"
      onClick={() => setTyped(name)}
      className="mr-auto min-w-0 text-left"
    >
      <span className="flex items-center gap-2 font-semibold">
        <span className="truncate">{name}</span>
        <Pencil size={12} className="text-second" />
      </span>
      <span className="block text-second text-small">
        {position} · {formatDateText(file.created_at)} · {formatByteSize(file.size_bytes)}
      </span>
    </button>
  );
}

interface PhotoButtonProps {
  file: RecordFile;
  onUseAsPhoto: (file: RecordFile) => Promise<void>;
}

function PhotoButton({ file, onUseAsPhoto }: PhotoButtonProps) {
  const [busy, setBusy] = useState(false);
  async function use() {
    setBusy(true);
    try {
      await onUseAsPhoto(file);
      toast.success("Saved as the contact photo");
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "The photo could not be saved"));
    } finally {
      setBusy(false);
    }
  }
  return (
    <SecondaryButton icon={UserRound} disabled={busy} onClick={use}>
      Use as contact photo
    </SecondaryButton>
  );
}

interface StageProps {
  file: RecordFile;
  work: FileWork;
  onClose: () => void;
}

function Stage({ file, work, onClose }: StageProps) {
  const { url, failed } = useRecordFileUrl(file, file.is_video ? "video" : "view");
  const [cannotPlay, setCannotPlay] = useState(false);
  const isCaptured = useRef(false);
  const kind = file.is_video ? "video" : "picture";

  async function capture(video: HTMLVideoElement) {
    if (isCaptured.current || !work.wantsThumb(file.id)) return;
    if (video.currentTime < thumbnailTime(video)) return;
    isCaptured.current = true;
    const picture = await videoFrameThumbnail(video);
    if (picture) await work.makeThumb(file.id, picture).catch(() => {});
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the close button does the same
    // biome-ignore lint/a11y/useKeyWithClickEvents: Escape does the same
    <div
      onClick={(event) => event.target === event.currentTarget && onClose()}
      className="flex h-full min-w-0 flex-1 items-center justify-center text-second"
    >
      {failed && `This ${kind} could not be loaded.`}
      {!url &&
        !failed &&
        (file.is_video ? `Loading the video (${formatByteSize(file.size_bytes)})…` : "Loading…")}
      {url && file.is_picture && (
        <img src={url} alt={stripExtension(file.name)} className="max-h-full max-w-full" />
      )}
      {url && file.is_video && !cannotPlay && (
        // biome-ignore lint/a11y/useMediaCaption: it is the user's own recording
        <video
          src={url}
          controls
          autoPlay
          playsInline
          onError={() => setCannotPlay(true)}
          // The browser would play only the sound if it can't read the pictures.
          onLoadedMetadata={({ currentTarget }) => setCannotPlay(currentTarget.videoWidth === 0)}
          onTimeUpdate={({ currentTarget }) => capture(currentTarget)}
          className="max-h-full max-w-full"
        />
      )}
      {cannotPlay && (
        <div className="flex max-w-90 flex-col items-center gap-4 text-center">
          This app can't play that video. Some phone videos (an iPhone .mov, for one) only play
          after they are saved.
          <SecondaryButton icon={Download} onClick={() => work.save(file)}>
            Save a copy
          </SecondaryButton>
        </div>
      )}
    </div>
  );
}
