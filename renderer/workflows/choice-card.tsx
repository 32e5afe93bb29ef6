import type { ReactNode } from "react";
import { classes } from "../ui/classes.ts";

interface ChoiceCardProps {
  /** An icon tile of 32 px. */
  tile?: ReactNode;
  title: ReactNode;
  about?: ReactNode;
  isChosen?: boolean;
  isFaint?: boolean;
  onClick: () => void;
}

export const ChoiceCard = (props: ChoiceCardProps) => {
  const { tile, title, about, isChosen, isFaint, onClick } = props;
  return (
    <button
      type="button"
      aria-pressed={isChosen}
      onClick={onClick}
      className={classes(
        "flex min-w-0 gap-3 rounded-lg border p-3 text-left transition-colors",
        isChosen
          ? "border-accent bg-accent-soft"
          : "border-edge hover:border-edge-strong hover:bg-quiet",
        isFaint && "opacity-60",
      )}
    >
      {tile}
      <span className="min-w-0 flex-1">
        <span className="block font-semibold">{title}</span>
        {about && <span className="block text-second text-small">{about}</span>}
      </span>
    </button>
  );
};

export const ChoiceGrid = ({ children }: { children: ReactNode }) => (
  <div className="grid grid-cols-[repeat(auto-fill,minmax(min(100%,260px),1fr))] gap-2">
    {children}
  </div>
);
