import { Image, LoaderCircle, X } from "lucide-react";
import { useRef } from "react";
import { ToolButton } from "../../records/messages/tool-button.tsx";
import { classes } from "../../ui/classes.ts";
import { useFileDrop } from "../../ui/use-file-drop.ts";
import { MMS_MAX_PICTURES, MMS_PICTURE_TYPES } from "./prepare.ts";
import type { SmsPictures } from "./use-pictures.ts";

const MMS_NOTE =
  "Sent as a picture message (MMS). Works with US and Canadian numbers only, and Twilio charges more for it than a text.";

interface AddPictureButtonProps {
  pictures: SmsPictures;
  disabled?: boolean;
  className?: string;
}

export function AddPictureButton({ pictures, disabled, className }: AddPictureButtonProps) {
  const fileInput = useRef<HTMLInputElement>(null);
  const isFull = pictures.items.length >= MMS_MAX_PICTURES;
  const full = isFull && "A text can carry at most 3 pictures.";
  return (
    <>
      <ToolButton
        icon={Image}
        aria-label="Add a picture"
        title={pictures.blockedReason || full || "Add a picture (JPG, PNG or GIF)"}
        disabled={disabled || isFull || pictures.blockedReason !== null}
        onClick={() => fileInput.current?.click()}
        className={className}
      >
        <span>Picture</span>
      </ToolButton>
      <input
        ref={fileInput}
        type="file"
        multiple
        hidden
        accept={MMS_PICTURE_TYPES.join(",")}
        onChange={({ target }) => {
          const files = [...(target.files ?? [])];
          target.value = "";
          pictures.addFiles(files);
        }}
      />
    </>
  );
}

export function PictureStrip({ pictures }: { pictures: SmsPictures }) {
  const { items, error, blockedReason } = pictures;
  if (items.length === 0 && !error && !blockedReason) return null;
  return (
    <div className="flex flex-col gap-1.5 text-muted text-small">
      {items.length > 0 && (
        <>
          <ul className="flex flex-wrap gap-2">
            {items.map(({ key, name, previewUrl, mediaId }) => (
              <li key={key} title={name} className="relative size-16">
                <img
                  src={previewUrl}
                  alt={name}
                  className={classes("size-full rounded-sm object-cover", !mediaId && "opacity-60")}
                />
                {!mediaId && (
                  <LoaderCircle
                    aria-label="Uploading"
                    size={16}
                    className="absolute inset-0 m-auto animate-spin text-ink"
                  />
                )}
                <button
                  type="button"
                  title="Remove"
                  aria-label={`Remove ${name}`}
                  onClick={() => pictures.remove(key)}
                  className="absolute -top-1.5 -right-1.5 flex size-5 items-center justify-center rounded-full border border-edge bg-sheet text-second hover:text-ink"
                >
                  <X size={12} />
                </button>
              </li>
            ))}
          </ul>
          <p>{MMS_NOTE}</p>
        </>
      )}
      {blockedReason && items.length === 0 && <p>{blockedReason}</p>}
      {error && (
        <p role="alert" className="text-danger">
          {error}
        </p>
      )}
    </div>
  );
}

const PICTURE_NAME = /\.(jpe?g|png|gif|webp)$/i;

export const usePictureDrop = ({ addFiles }: SmsPictures) =>
  useFileDrop((files) =>
    addFiles(
      files.filter(({ name, type }) => type.startsWith("image/") || PICTURE_NAME.test(name)),
    ),
  );
