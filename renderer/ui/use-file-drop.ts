import { type DragEvent, useState } from "react";
import { classes } from "./classes.ts";

export const dropAreaClass = (isOver: boolean): string =>
  classes(
    "flex min-h-40 w-full flex-col items-center justify-center gap-1 rounded-lg border border-dashed px-6 py-4 text-center transition-colors",
    isOver ? "border-accent bg-accent-soft" : "border-edge hover:border-edge-strong hover:bg-quiet",
  );

const carriesFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes("Files");

/**
 * Takes files dropped on an element, which then start no import (`DropToImport`). Spread `props` on the element.
 * Dialogs inside count too, because React passes their events on.
 */
export function useFileDrop(take: (files: File[]) => void) {
  const [isOver, setOver] = useState(false);
  function onDrag(event: DragEvent) {
    if (!carriesFiles(event)) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = "copy";
    setOver(true);
  }
  return {
    isOver,
    props: {
      // A quick drop comes before the first `dragover`.
      onDragEnter: onDrag,
      onDragOver: onDrag,
      onDragLeave({ currentTarget, target, relatedTarget }: DragEvent) {
        const left = target as Element;
        const area = currentTarget.contains(left) ? currentTarget : left.closest("[role=dialog]");
        if (!area?.contains(relatedTarget as Node | null)) setOver(false);
      },
      onDrop(event: DragEvent) {
        setOver(false);
        if (!carriesFiles(event)) return;
        event.preventDefault();
        take([...event.dataTransfer.files]);
      },
    },
  };
}
