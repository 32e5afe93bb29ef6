import { type DragEvent, useState } from "react";
import { classes } from "./classes.ts";

/** The look of an area into which a file is dropped. */
export const dropAreaClass = (isOver: boolean): string =>
  classes(
    "flex min-h-40 w-full flex-col items-center justify-center gap-1 rounded-lg border border-dashed px-6 py-4 text-center transition-colors",
    isOver ? "border-accent bg-accent-soft" : "border-edge hover:border-edge-strong hover:bg-quiet",
  );

const carriesFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes("Files");

/**
 * Takes the files that are dropped on an element: spread `props` on it, and mark it while `isOver`. What is taken here
 * begins no import (`DropToImport`). The element may stand around a dialog, whose events React hands on to it.
 */
export function useFileDrop(take: (files: File[]) => void) {
  const [isOver, setOver] = useState(false);
  function over(event: DragEvent) {
    if (!carriesFiles(event)) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = "copy";
    setOver(true);
  }
  return {
    isOver,
    props: {
      // A quick hand drops the file before the second event.
      onDragEnter: over,
      onDragOver: over,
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
