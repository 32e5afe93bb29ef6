/** A picture or video as a square that opens it. */
import { Image, Play, Video } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import type { RecordFile } from "../../domain/api/files.ts";
import { classes } from "../ui/classes.ts";
import { stripExtension } from "../ui/media.ts";
import { useRecordFileUrl } from "./use-file-url.ts";

interface RecordFileTileProps {
  file: RecordFile;
  onOpen: () => void;
  /** Nobody has made its small picture yet. */
  onNoThumb: (id: string) => void;
}

export function RecordFileTile({ file, onOpen, onNoThumb }: RecordFileTileProps) {
  const { tile, isNear } = useNearness();
  const { url, failed } = useRecordFileUrl(file, "thumb", isNear);
  const name = stripExtension(file.name);
  const Icon = file.is_video ? Video : Image;

  useEffect(() => {
    if (failed) onNoThumb(file.id);
  }, [failed, file.id]);

  return (
    <>
      <button
        ref={tile}
        type="button"
        aria-label={`${file.is_video ? "Play" : "Open"} ${name}`}
        onClick={onOpen}
        className={classes(
          "relative flex aspect-square w-full items-center justify-center overflow-hidden rounded-md bg-fill text-muted",
          !url && !failed && "animate-breathe",
        )}
      >
        {url && <img src={url} alt="" className="size-full object-cover" />}
        {failed && <Icon size={24} />}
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

/** Whether it has come close to what is in sight. */
function useNearness() {
  const tile = useRef<HTMLButtonElement>(null);
  const [isNear, setNear] = useState(false);
  useEffect(() => {
    const observer = new IntersectionObserver(
      ([entry]) => {
        if (entry?.isIntersecting) setNear(true);
      },
      { rootMargin: "300px" },
    );
    if (tile.current) observer.observe(tile.current);
    return () => observer.disconnect();
  }, []);
  return { tile, isNear };
}
