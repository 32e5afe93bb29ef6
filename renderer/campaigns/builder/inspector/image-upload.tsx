/** Chooses a picture of this computer, and stores it where the letter's readers can see it. */
import { Upload } from "lucide-react";
import { type ChangeEvent, useRef, useState } from "react";
import { apiClient } from "../../../api/client.ts";
import { SecondaryButton } from "../../../ui/button.tsx";
import { cleanErrorMessage } from "../../../ui/error-text.ts";
import { drawJpeg } from "../../../ui/media.ts";

interface ImageUploadProps {
  /** Also when the button is gone by then. */
  onUploaded: (url: string, fileName: string) => void;
}

export function ImageUpload({ onUploaded }: ImageUploadProps) {
  const chooser = useRef<HTMLInputElement>(null);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);

  async function upload({ target }: ChangeEvent<HTMLInputElement>) {
    const file = target.files?.[0];
    // The same file can be chosen again.
    target.value = "";
    if (!file) return;
    setError(null);
    setBusy(true);
    try {
      const picture = await fitForMail(file);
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

const LIGHT = 600 * 1024;
/** Twice as wide as a letter, for sharp screens. */
const LIMITS = { side: 1_600, quality: 0.85 };

/** Every recipient loads it, so a phone's photo is made lighter. Some mail programs don't show WebP. */
async function fitForMail(file: Blob): Promise<Blob> {
  const isKnown = ["image/png", "image/jpeg"].includes(file.type);
  // Drawn again, what moves would stand still.
  if (file.type === "image/gif" || (isKnown && file.size <= LIGHT)) return file;
  // What is no picture, the service says.
  const picture = await createImageBitmap(file).catch(() => null);
  if (!picture) return file;
  try {
    return await drawJpeg(picture, LIMITS);
  } finally {
    picture.close();
  }
}
