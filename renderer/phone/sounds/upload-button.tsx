/** Takes a sound from the user's disk. */
import { useRef, useState } from "react";
import { SecondaryButton } from "../../ui/button.tsx";
import type { IconType } from "../../ui/icon.tsx";
import { type ChosenSound, readSound } from "./chosen-sound.ts";

const SOUND_FILES = "audio/mpeg,audio/mp4,audio/wav,.mp3,.m4a,.wav";

interface UploadSoundButtonProps {
  icon?: IconType;
  /** In bytes. */
  largest: number;
  /** What is said of a larger file. */
  tooLarge: (size: number) => string;
  /** `read` fails, in words, for what is no sound or too large. */
  onChoose: (read: () => Promise<ChosenSound>) => Promise<unknown>;
  children: string;
}

export function UploadSoundButton(props: UploadSoundButtonProps) {
  const { icon, largest, tooLarge, onChoose, children } = props;
  const [isUploading, setUploading] = useState(false);
  const field = useRef<HTMLInputElement>(null);
  return (
    <>
      <SecondaryButton
        size="sm"
        icon={icon}
        disabled={isUploading}
        onClick={() => field.current?.click()}
      >
        {isUploading ? "Uploading…" : children}
      </SecondaryButton>
      <input
        ref={field}
        hidden
        type="file"
        aria-label="Audio file"
        accept={SOUND_FILES}
        onChange={async ({ target }) => {
          const [file] = target.files ?? [];
          // The same one can then be chosen again.
          target.value = "";
          if (!file) return;
          setUploading(true);
          await onChoose(async () => {
            if (file.size > largest) throw new Error(tooLarge(file.size));
            return readSound(file);
          });
          setUploading(false);
        }}
      />
    </>
  );
}
