/** Uploads a picture to an address where readers of the email can load it. */
import { Upload } from "lucide-react";
import { type ChangeEvent, useRef, useState } from "react";
import { apiClient } from "../../../api/client.ts";
import { SecondaryButton } from "../../../ui/button.tsx";
import { cleanErrorMessage } from "../../../ui/error-text.ts";
import { drawJpeg } from "../../../ui/media.ts";

interface ImageUploadProps {
  /** Also called if the button is no longer shown. */
  onUploaded: (url: string, fileName: string) => void;
}

export function ImageUpload({ onUploaded }: ImageUploadProps) {
  const chooser = useRef<HTMLInputElement>(null);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);

  async function upload({ target }: ChangeEvent<HTMLInputElement>) {
    const file = target.files?.[0];
    // Without this, the same file couldn't be chosen again.
    target.value = "";
    if (!file) return;
    setError(null);
    setBusy(true);
    try {
      const picture = await compressForEmail(file);
      const image = new Uint8Array(await picture.arrayBuffer()).toBase64();
      const { url } = await apiClient.campaigns.uploadImage(image, picture.type, file.name);
      onUploaded(url, file.name);
    } catch (failure) {
      const message = cleanErrorMessage(failure, "Could not upload that picture.");
      const isUnavailable = message.includes("R2_NOT_CONFIGURED");
      setError(isUnavailable ? "Image storage isn't set up yet." : message);
    }
    setBusy(false);
  }

  return (
    <div>
      <input
        ref={chooser}
        type="file"
        hidden
        accept="image/png,image/jpeg,image/gif,image/webp"
        aria-label="Image"
        onChange={upload}
      />
      <SecondaryButton
        icon={Upload}
        disabled={isBusy}
        onClick={() => chooser.current?.click()}
        className="w-full"
      >
        {isBusy ? "Uploading…" : "Upload image"}
      </SecondaryButton>
      {error && (
        <p role="alert" className="mt-1 text-danger text-small">
          {error}
        </p>
      )}
    </div>
  );
}

const MAX_UNCHANGED_BYTES = 600 * 1024;
/** Twice the width of an email, for sharp screens. */
const JPEG_LIMITS = { side: 1_600, quality: 0.85 };

/**
 * Compresses large photos, because every recipient loads them. Converts WebP, because some mail programs don't show it.
 */
async function compressForEmail(file: Blob): Promise<Blob> {
  const isKnown = ["image/png", "image/jpeg"].includes(file.type);
  // A GIF would lose its animation.
  if (file.type === "image/gif" || (isKnown && file.size <= MAX_UNCHANGED_BYTES)) return file;
  // If the file isn't a picture, the service refuses it with a message.
  const picture = await createImageBitmap(file).catch(() => null);
  if (!picture) return file;
  try {
    return await drawJpeg(picture, JPEG_LIMITS);
  } finally {
    picture.close();
  }
}
