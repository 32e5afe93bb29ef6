import { X } from "lucide-react";
import { toast } from "sonner";
import { IconButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { readFileAsDataUrl } from "../../ui/media.ts";
import { formatByteSize } from "../../ui/sizes.ts";
import { dropAreaClass, useFileDrop } from "../../ui/use-file-drop.ts";

const MAX_MB = 5;

export interface Screenshot {
  dataUrl: string;
  name: string;
  size: number;
}

/** Returns null if the file can't be sent, and shows the reason. */
export async function readScreenshot(file: File): Promise<Screenshot | null> {
  if (!file.type.startsWith("image/")) {
    toast.error("Screenshot must be an image.");
    return null;
  }
  const dataUrl = await readFileAsDataUrl(file);
  // The receiver calculates the size in the same way.
  if (Math.floor((dataUrl.length * 3) / 4) > MAX_MB * 1024 * 1024) {
    toast.error(`Image too large (max ${MAX_MB} MB).`);
    return null;
  }
  return { dataUrl, name: file.name, size: file.size };
}

interface ScreenshotFieldProps {
  screenshot: Screenshot | null;
  onFile: (file: File) => void;
  onRemove: () => void;
}

export function ScreenshotField({ screenshot, onFile, onRemove }: ScreenshotFieldProps) {
  const takeFirst = ([file]: Iterable<File>) => file && onFile(file);
  const drop = useFileDrop(takeFirst);
  return (
    <div {...drop.props} className="flex flex-col gap-1">
      <span className="font-medium text-second text-small">Screenshot (optional)</span>
      {screenshot ? (
        <div className="flex items-center gap-3 rounded-lg border border-line p-2">
          <img
            src={screenshot.dataUrl}
            alt="Screenshot preview"
            className="size-14 rounded-md border border-line object-cover"
          />
          <div className="min-w-0 flex-1">
            <div className="truncate font-medium">{screenshot.name || "pasted-image.png"}</div>
            <div className="text-muted text-small">{formatByteSize(screenshot.size)}</div>
          </div>
          <IconButton icon={X} label="Remove screenshot" onClick={onRemove} />
        </div>
      ) : (
        <label
          className={classes(dropAreaClass(drop.isOver), "min-h-20! focus-within:shadow-focus")}
        >
          <input
            type="file"
            accept="image/*"
            className="sr-only"
            onChange={(event) => takeFirst(event.target.files ?? [])}
          />
          <span>
            <strong className="font-medium">Drag a screenshot here</strong>, paste it, or click to
            browse
          </span>
          <span className="text-muted text-small">PNG / JPG, max {MAX_MB} MB</span>
        </label>
      )}
    </div>
  );
}
