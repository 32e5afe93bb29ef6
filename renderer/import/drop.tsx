/**
 * A file dropped anywhere in the app begins an import of contacts. `DropToImport` stands once beside the pages; it hands
 * the file to the wizard, which the contacts page opens for `?import=1`.
 */
import { Upload } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useLocation, useNavigate } from "react-router";
import { toast } from "sonner";
import { isDialogOpen } from "../ui/modal.tsx";

/** Why a dropped file can't be imported, or nothing. */
export function refusedDrop({ name, size }: Pick<File, "name" | "size">): string | undefined {
  if (!/\.(csv|xlsx|vcf)$/i.test(name)) {
    return "Only CSV, Excel (.xlsx) or contact card (.vcf) files can be imported.";
  }
  return size === 0 ? "Dropped file is empty." : undefined;
}

let waiting: File | null = null;

/** For the wizard: the file that opened it, once. */
export function useDroppedFile(take: (file: File) => void): void {
  const latest = useRef(take);
  latest.current = take;
  useEffect(() => {
    const file = waiting;
    waiting = null;
    if (file) latest.current(file);
  }, []);
}

/** Nobody tells when a dragged file leaves; while it is there, the browser reports it many times a second. */
const GONE_AFTER = 400;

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
    // Pictures on the page can be dragged too, and then look like files.
    let isOwn = false;
    const mark = (own: boolean) => () => {
      isOwn = own;
    };
    function accepts(event: DragEvent): boolean {
      const hasFiles = event.dataTransfer?.types.includes("Files");
      // Whoever has taken the event wants the file for something else.
      const isFree = !isOwn && !event.defaultPrevented && !isDialogOpen();
      return Boolean(hasFiles) && isFree;
    }
    function over(event: DragEvent) {
      clearTimeout(timer);
      const accepted = accepts(event);
      setOver(accepted);
      if (!accepted) return;
      event.preventDefault();
      if (event.dataTransfer) event.dataTransfer.dropEffect = "copy";
      timer = window.setTimeout(() => setOver(false), GONE_AFTER);
    }
    function drop(event: DragEvent) {
      clearTimeout(timer);
      setOver(false);
      const [file] = event.dataTransfer?.files ?? [];
      if (!file || !accepts(event)) return;
      event.preventDefault();
      const refusal = refusedDrop(file);
      if (refusal) {
        toast.error(refusal);
        return;
      }
      waiting = file;
      open.current();
    }
    const listening = new AbortController();
    const { signal } = listening;
    document.addEventListener("dragstart", mark(true), { signal });
    document.addEventListener("dragend", mark(false), { signal });
    // A quick hand drops the file before the second event.
    document.addEventListener("dragenter", over, { signal });
    document.addEventListener("dragover", over, { signal });
    document.addEventListener("drop", drop, { signal });
    return () => {
      clearTimeout(timer);
      listening.abort();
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
