/**
 * Starts an import of contacts when the user drops a file anywhere in the app. `DropToImport` opens the contacts page
 * with `?import=1`. The wizard there gets the file from `useDroppedFile`.
 */
import { Upload } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useLocation, useNavigate } from "react-router";
import { toast } from "sonner";
import { isDialogOpen } from "../ui/modal.tsx";

export function dropError({ name, size }: Pick<File, "name" | "size">): string | undefined {
  if (!/\.(csv|xlsx|vcf)$/i.test(name)) {
    return "Only CSV, Excel (.xlsx) or contact card (.vcf) files can be imported.";
  }
  return size === 0 ? "Dropped file is empty." : undefined;
}

let droppedFile: File | null = null;

/** Calls `take` with the file that opened the wizard, once. */
export function useDroppedFile(take: (file: File) => void): void {
  const latest = useRef(take);
  latest.current = take;
  useEffect(() => {
    const file = droppedFile;
    droppedFile = null;
    if (file) latest.current(file);
  }, []);
}

/**
 * No event says that a dragged file has left the window. As long as it is there, `dragover` fires many times a second.
 */
const GONE_AFTER_MS = 400;

export function DropToImport() {
  const [isOver, setOver] = useState(false);
  const navigate = useNavigate();
  const { pathname, search } = useLocation();
  const open = useRef(() => {});
  open.current = () => {
    const query = new URLSearchParams(pathname === "/contacts" ? search : "");
    query.set("import", "1");
    navigate(`/contacts?${query}`);
  };

  useEffect(() => {
    let timer = 0;
    // A picture that is dragged from the page itself also looks like a file.
    let isFromPage = false;
    const setFromPage = (value: boolean) => () => {
      isFromPage = value;
    };
    function accepts(event: DragEvent): boolean {
      const hasFiles = event.dataTransfer?.types.includes("Files");
      // If the event was handled already, the file is for something else, such as an attachment.
      const isFree = !isFromPage && !event.defaultPrevented && !isDialogOpen();
      return Boolean(hasFiles) && isFree;
    }
    function onDragOver(event: DragEvent) {
      clearTimeout(timer);
      const accepted = accepts(event);
      setOver(accepted);
      if (!accepted) return;
      event.preventDefault();
      if (event.dataTransfer) event.dataTransfer.dropEffect = "copy";
      timer = window.setTimeout(() => setOver(false), GONE_AFTER_MS);
    }
    function onDrop(event: DragEvent) {
      clearTimeout(timer);
      setOver(false);
      const [file] = event.dataTransfer?.files ?? [];
      if (!file || !accepts(event)) return;
      event.preventDefault();
      const refusal = dropError(file);
      if (refusal) {
        toast.error(refusal);
        return;
      }
      droppedFile = file;
      open.current();
    }
    const listeners = new AbortController();
    const { signal } = listeners;
    document.addEventListener("dragstart", setFromPage(true), { signal });
    document.addEventListener("dragend", setFromPage(false), { signal });
    // In a quick drop, `dragenter` may be the only event before `drop`.
    document.addEventListener("dragenter", onDragOver, { signal });
    document.addEventListener("dragover", onDragOver, { signal });
    document.addEventListener("drop", onDrop, { signal });
    return () => {
      clearTimeout(timer);
      listeners.abort();
    };
  }, []);

  if (!isOver) return null;
  return (
    <div className="layer-modal pointer-events-none fixed inset-3 flex animate-fade items-center justify-center rounded-lg border-2 border-accent border-dashed bg-accent-soft">
      <p className="flex items-center gap-2 rounded-lg bg-float px-4 py-3 text-lead shadow-float">
        <Upload size={16} className="text-accent-ink" />
        Drop the file to import contacts
      </p>
    </div>
  );
}
