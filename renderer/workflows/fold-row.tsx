/** A row that opens to show its history: runs of a workflow, or deliveries of a webhook. */
import { ChevronDown, ChevronRight } from "lucide-react";
import type { ReactNode } from "react";
import { IconButton } from "../ui/button.tsx";

interface FoldRowProps {
  name: string;
  /** The name of the history, such as "deliveries". */
  log: string;
  badges?: ReactNode;
  facts: readonly ReactNode[];
  tools: ReactNode;
  isOpen: boolean;
  onToggle: () => void;
  /** A link leads to this row, so the page scrolls to it. */
  isLinked?: boolean;
  /** Shown below the row, also while it is closed. */
  below?: ReactNode;
  children: ReactNode;
}

export const FoldRow = (props: FoldRowProps) => {
  const { name, log, badges, facts, tools, isOpen, onToggle, isLinked, below, children } = props;
  return (
    <li
      ref={isLinked ? scrollToRow : undefined}
      className="group border-line border-t first:border-t-0"
    >
      <div className="flex min-h-14 flex-wrap items-center gap-x-2 py-2 pr-3 pl-2">
        <IconButton
          icon={isOpen ? ChevronDown : ChevronRight}
          label={isOpen ? `Hide ${log}` : `Show ${log}`}
          aria-expanded={isOpen}
          size={28}
          onClick={onToggle}
        />
        <div className="min-w-0 flex-1 basis-60">
          <p className="flex flex-wrap items-center gap-x-2 gap-y-1 font-semibold">
            <span className="min-w-0 break-words">{name}</span>
            {badges}
          </p>
          {/* Cuts off the dot before the first fact of each line. */}
          <div className="overflow-hidden text-second text-small">
            <p className="-ml-4">
              {facts.map(
                (fact, at) =>
                  fact && (
                    <span
                      key={at}
                      className="relative inline-block pl-4 before:absolute before:left-0 before:w-4 before:text-center before:text-muted before:content-['·']"
                    >
                      {fact}
                    </span>
                  ),
              )}
            </p>
          </div>
        </div>
        <div className="ml-auto flex items-center opacity-40 transition-opacity focus-within:opacity-100 group-hover:opacity-100 pointer-coarse:opacity-100">
          {tools}
        </div>
      </div>
      {below && <div className="pr-3 pb-3 pl-11">{below}</div>}
      {isOpen && (
        <section
          aria-label={log}
          className="border-line border-t bg-quiet py-2 pr-3 pl-11 group-last:rounded-b-lg"
        >
          {children}
        </section>
      )}
    </li>
  );
};

const scrollToRow = (row: HTMLElement | null) => row?.scrollIntoView({ block: "center" });

export const FoldList = ({ label, children }: { label: string; children: ReactNode }) => (
  <ul aria-label={label} className="rounded-lg border border-line bg-sheet">
    {children}
  </ul>
);
