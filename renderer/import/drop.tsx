/**
 * A file dropped anywhere in the app begins an import of contacts. `DropToImport` stands once beside the pages; it hands
 * the file to the wizard, which the contacts page opens for `?import=1`.
 */
import { Upload } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useLocation, useNavigate } from "react-router";
import { pageExists } from "../stores/pages.ts";
import { isDialogOpen } from "../ui/modal.tsx";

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
    function accepts(event: DragEvent): boolean {
      const hasFiles = event.dataTransfer?.types.includes("Files");
      // Whoever has taken the event wants the file for something else.
      const isFree = !event.defaultPrevented && !isDialogOpen();
      return Boolean(hasFiles) && isFree && pageExists("/contacts");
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
      waiting = file;
      open.current();
    }
    document.addEventListener("dragover", over);
    document.addEventListener("drop", drop);
    return () => {
      clearTimeout(timer);
      document.removeEventListener("dragover", over);
      document.removeEventListener("drop", drop);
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
