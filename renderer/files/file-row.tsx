/** A file that is neither a picture nor a video. */
import { Download, File, Pencil, Trash2 } from "lucide-react";
import { useState } from "react";
import type { RecordFile } from "../../domain/api/files.ts";
import { IconButton } from "../ui/button.tsx";
import { formatDateText } from "../ui/dates.ts";
import { TextInput } from "../ui/input.tsx";
import { formatByteSize } from "../ui/sizes.ts";
import type { FileWork } from "./use-file-work.ts";

export function FileRow({ file, work }: { file: RecordFile; work: FileWork }) {
  const [typed, setTyped] = useState<string | null>(null);
  const { name, size_bytes, created_at } = file;
  const busy = work.busyId === file.id;
  return (
    <li className="flex min-h-11 items-center gap-3 border-line border-t py-1 first:border-t-0">
      <File size={16} className="text-second" />
      {typed === null ? (
        <span className="min-w-0 flex-1">
          <span className="block truncate">{name}</span>
          <span className="block text-muted text-small">
            {formatByteSize(size_bytes)} · {formatDateText(created_at)}
          </span>
        </span>
      ) : (
        <form
          className="flex-1"
          onSubmit={async (event) => {
            event.preventDefault();
            if (await work.rename(file, typed)) setTyped(null);
          }}
        >
          <TextInput
            autoFocus
            aria-label="File name"
            maxLength={150}
            value={typed}
            onChange={({ target }) => setTyped(target.value)}
            onBlur={() => setTyped(null)}
            data-own-escape
            onKeyDown={({ key }) => key === "Escape" && setTyped(null)}
          />
        </form>
      )}
      <span className="flex">
        <IconButton
          icon={Pencil}
          label={`Rename ${name}`}
          size={28}
          disabled={busy}
          onClick={() => setTyped(name)}
        />
        <IconButton
          icon={Download}
          label={`Save a copy of ${name}`}
          size={28}
          disabled={busy}
          onClick={() => work.save(file)}
        />
        <IconButton
          icon={Trash2}
          label={`Delete ${name}`}
          size={28}
          disabled={busy}
          onClick={() => work.remove(file)}
          className="hover:text-danger!"
        />
      </span>
    </li>
  );
}
