import { Image, Play } from "lucide-react";
import { useEffect } from "react";
import type { RecordFile } from "../../domain/api/files.ts";
import { classes } from "../ui/classes.ts";
import { stripExtension } from "../ui/media.ts";
import { useNearness } from "../ui/use-nearness.ts";
import { useRecordFileUrl } from "./use-file-url.ts";

interface RecordFileTileProps {
  file: RecordFile;
  onOpen: () => void;
  /** Called if the file has no thumbnail yet. */
  onNoThumb: (id: string) => void;
}

export function RecordFileTile({ file, onOpen, onNoThumb }: RecordFileTileProps) {
  const { ref, isNear } = useNearness<HTMLButtonElement>();
  const { url, failed } = useRecordFileUrl(file, "thumb", isNear);
  const name = stripExtension(file.name);

  useEffect(() => {
    if (failed) onNoThumb(file.id);
  }, [failed, file.id]);

  return (
    <>
      <button
        ref={ref}
        type="button"
        aria-label={`${file.is_video ? "Play" : "Open"} ${name}`}
        onClick={onOpen}
        className={classes(
          "relative flex aspect-square w-full items-center justify-center overflow-hidden rounded-md bg-fill text-muted",
          !url && !failed && "animate-breathe",
        )}
      >
        {url && <img src={url} alt="" className="size-full object-cover" />}
        {failed && !file.is_video && <Image size={24} />}
        {file.is_video && (
          <span className="absolute flex size-9 items-center justify-center rounded-full bg-black/60 text-white">
            <Play size={16} />
          </span>
        )}
      </button>
      <span title={name} className="mt-1 block truncate text-second text-small">
        {name}
      </span>
    </>
  );
}
