/** The header of a page for one document, and the frame of its editor. */
import type { ComponentProps, ReactNode } from "react";
import { isSaveKey } from "../../ui/shortcut.ts";
import { BackLink } from "./back-link.tsx";

interface PaperHeadProps {
  back: { to: string; label: string };
  title: ReactNode;
  facts?: ReactNode;
  actions?: ReactNode;
}

export const PaperHead = ({ back, title, facts, actions }: PaperHeadProps) => (
  <header className="shrink-0 border-line border-b px-(--content-inset) pt-4 pb-4">
    <BackLink {...back} />
    <div className="mt-2 flex flex-wrap items-start gap-x-4 gap-y-3">
      <div className="min-w-0 flex-1 basis-60">
        <div className="flex flex-wrap items-center gap-x-2.5">{title}</div>
        {facts && <p className="truncate text-second">{facts}</p>}
      </div>
      <div className="-my-px flex flex-wrap items-center gap-2">{actions}</div>
    </div>
  </header>
);

interface EditorSheetProps {
  /** Called on Ctrl+S. False or null while there is nothing to save. */
  onSaveKey: (() => Promise<unknown>) | false | null;
  children: ReactNode;
}

export const EditorSheet = ({ onSaveKey, children }: EditorSheetProps) => (
  // biome-ignore lint/a11y/noStaticElementInteractions: the shortcut does the same as a button
  <div
    data-fills-sheet
    onKeyDown={(event) => {
      if (!isSaveKey(event)) return;
      event.preventDefault();
      if (onSaveKey) void onSaveKey();
    }}
    className="flex h-full min-h-0 flex-col"
  >
    {children}
  </div>
);

/** The title of a document, edited in place. */
export const TitleInput = (input: ComponentProps<"input">) => (
  <h1 className="-mx-2 flex w-full min-w-0">
    <input
      maxLength={200}
      {...input}
      className="w-full min-w-0 text-ellipsis rounded-md border border-transparent px-2 text-title outline-none transition-colors placeholder:text-muted hover:bg-quiet focus:border-ink focus:bg-sheet focus:shadow-focus"
    />
  </h1>
);
