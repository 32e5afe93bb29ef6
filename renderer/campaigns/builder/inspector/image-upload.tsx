/** Chooses a picture of this computer, and stores it where the letter's readers can see it. */
import { Upload } from "lucide-react";
import { type ChangeEvent, useRef, useState } from "react";
import { apiClient } from "../../../api/client.ts";
import { SecondaryButton } from "../../../ui/button.tsx";
import { cleanErrorMessage } from "../../../ui/error-text.ts";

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
      const image = new Uint8Array(await file.arrayBuffer()).toBase64();
      const { url } = await apiClient.campaigns.uploadImage(image, file.type, file.name);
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
