import { Download, ImageOff } from "lucide-react";
import { Dialog } from "radix-ui";
import { useState } from "react";
import { apiClient } from "../../api/client.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { useFocusReturn } from "../../ui/focus.ts";
import { DialogCloseButton } from "../../ui/modal.tsx";
import { useLoad } from "../../ui/use-load.ts";

interface MediaItem {
  /** The position in the message, from 0. */
  index: number;
  /** Empty if unknown. */
  content_type: string;
}

const INLINE_TYPES = ["image/jpeg", "image/png", "image/gif", "image/webp", "image/bmp"];
const MEDIA_EXTENSIONS: Record<string, string | undefined> = {
  "image/jpeg": "jpg",
  "image/png": "png",
  "image/gif": "gif",
  "image/webp": "webp",
  "image/heic": "heic",
  "video/mp4": "mp4",
  "video/3gpp": "3gp",
  "text/vcard": "vcf",
  "text/x-vcard": "vcf",
  "application/pdf": "pdf",
};

const isInlinePicture = ({ content_type }: MediaItem): boolean =>
  INLINE_TYPES.includes(content_type.toLowerCase());

export const attachmentName = ({ index, content_type }: MediaItem): string =>
  `attachment-${index + 1}.${MEDIA_EXTENSIONS[content_type.toLowerCase()] ?? "bin"}`;

function saveMedia(item: MediaItem, url: string): void {
  const link = document.createElement("a");
  link.href = url;
  link.download = attachmentName(item);
  link.click();
}

export function parseMediaList(json: string | null | undefined): MediaItem[] {
  try {
    const rows: unknown = JSON.parse(json || "[]");
    if (!Array.isArray(rows)) return [];
    return rows.map((row, index) => ({ index, content_type: String(row?.content_type ?? "") }));
  } catch {
    return [];
  }
}

interface MessageMediaProps {
  messageId: string;
  items: readonly MediaItem[];
  ours: boolean;
}

/** The size of each picture, by the number of pictures in the message. */
const SIZES: Record<number, string | undefined> = {
  1: "max-h-60 max-w-60",
  2: "h-26 w-38.75 object-cover",
};
const SMALL = "size-25.5 object-cover";

export function MessageMedia({ messageId, items, ours }: MessageMediaProps) {
  const pictures = items.filter(isInlinePicture);
  return (
    <div className={classes("flex max-w-78.5 flex-wrap gap-1", ours && "justify-end")}>
      {items.map((item) =>
        isInlinePicture(item) ? (
          <MessagePicture
            key={item.index}
            item={item}
            load={() => apiClient.sms.media(messageId, item.index)}
            size={SIZES[pictures.length] ?? SMALL}
          />
        ) : (
          <MessageAttachment
            key={item.index}
            item={item}
            load={() => apiClient.sms.media(messageId, item.index)}
          />
        ),
      )}
    </div>
  );
}

const PICTURE_LABEL = "Picture in the message";

interface MessagePictureProps {
  item: MediaItem;
  load: () => Promise<string>;
  size: string;
}

function MessagePicture({ item, load, size }: MessagePictureProps) {
  const picture = useLoad(load, []);
  const [isOpen, setOpen] = useState(false);
  const [isBroken, setBroken] = useState(false);
  const returnFocus = useFocusReturn();
  if (picture.state === "loading") {
    return (
      <div
        role="status"
        aria-label="Loading picture"
        className="h-30 w-40 animate-breathe rounded-md bg-fill"
      />
    );
  }
  if (picture.state === "failed" || isBroken) {
    return (
      <span
        title={picture.error || "Could not load the picture."}
        className="inline-flex h-7 items-center gap-2 rounded-md bg-fill px-2 text-muted text-small"
      >
        <ImageOff size={14} />
        Picture unavailable
      </span>
    );
  }
  const image = (
    <img
      src={picture.value}
      alt=""
      onError={() => setBroken(true)}
      className={classes("rounded-md", size)}
    />
  );
  return (
    <Dialog.Root open={isOpen} onOpenChange={setOpen}>
      <Dialog.Trigger asChild>
        <button
          type="button"
          aria-label={PICTURE_LABEL}
          title="Open full size"
          className="cursor-zoom-in rounded-md"
        >
          {image}
        </button>
      </Dialog.Trigger>
      <Dialog.Portal>
        <Dialog.Content
          data-theme="dark"
          aria-describedby={undefined}
          onCloseAutoFocus={returnFocus}
          onClick={() => setOpen(false)}
          className="layer-modal fixed inset-0 flex animate-fade items-center justify-center bg-black/92 p-12 text-ink outline-none"
        >
          <Dialog.Title className="sr-only">{PICTURE_LABEL}</Dialog.Title>
          <img src={picture.value} alt="" className="max-h-full max-w-full" />
          <div className="absolute top-3 right-4 flex items-center gap-2">
            <SecondaryButton
              icon={Download}
              onClick={(event) => {
                // A click anywhere else closes the view.
                event.stopPropagation();
                saveMedia(item, picture.value);
              }}
            >
              Download
            </SecondaryButton>
            <DialogCloseButton onClose={() => setOpen(false)} />
          </div>
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

interface MessageAttachmentProps {
  item: MediaItem;
  load: () => Promise<string>;
}

function MessageAttachment({ item, load }: MessageAttachmentProps) {
  const [state, setState] = useState<{ loading?: boolean; failure?: string }>({});
  async function download() {
    setState({ loading: true });
    try {
      saveMedia(item, await load());
      setState({});
    } catch (failure) {
      setState({ failure: cleanErrorMessage(failure, "Could not download.") });
    }
  }
  const { loading, failure } = state;
  return (
    <button
      type="button"
      disabled={loading}
      title={failure}
      onClick={download}
      className="inline-flex h-8 items-center gap-2 rounded-md border border-edge bg-sheet px-2.5 font-medium hover:border-edge-strong"
    >
      <Download size={14} className="text-second" />
      {loading && "Downloading…"}
      {failure && "Download failed, retry"}
      {!loading && !failure && `Attachment (${item.content_type || "file"})`}
    </button>
  );
}
