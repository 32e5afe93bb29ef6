import { useRef, useState } from "react";
import { SecondaryButton } from "../../ui/button.tsx";
import type { IconType } from "../../ui/icon.tsx";
import { type ChosenSound, readSound } from "./chosen-sound.ts";

const SOUND_FILES = "audio/mpeg,audio/mp4,audio/wav,.mp3,.m4a,.wav";

interface UploadSoundButtonProps {
  icon?: IconType;
  maxBytes: number;
  tooLarge: (size: number) => string;
  /** `read` throws an error for the user if the file is too large or isn't a sound. */
  onChoose: (read: () => Promise<ChosenSound>) => Promise<unknown>;
  children: string;
}

export function UploadSoundButton(props: UploadSoundButtonProps) {
  const { icon, maxBytes, tooLarge, onChoose, children } = props;
  const [isUploading, setUploading] = useState(false);
  const fileInput = useRef<HTMLInputElement>(null);
  return (
    <>
      <SecondaryButton
        size="sm"
        icon={icon}
        disabled={isUploading}
        onClick={() => fileInput.current?.click()}
      >
        {isUploading ? "Uploading…" : children}
      </SecondaryButton>
      <input
        ref={fileInput}
        hidden
        type="file"
        aria-label="Audio file"
        accept={SOUND_FILES}
        onChange={async ({ target }) => {
          const [file] = target.files ?? [];
          // Without this, the same file couldn't be chosen again.
          target.value = "";
          if (!file) return;
          setUploading(true);
          await onChoose(async () => {
            if (file.size > maxBytes) throw new Error(tooLarge(file.size));
            return readSound(file);
          });
          setUploading(false);
        }}
      />
    </>
  );
}
