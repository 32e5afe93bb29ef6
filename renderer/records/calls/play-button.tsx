/** Plays or pauses a recording. */
import { Pause, Play } from "lucide-react";
import { classes } from "../../ui/classes.ts";
import { type Sound, togglePlaying, usePlayer } from "./player.ts";

interface PlayButtonProps {
  /** The recording's key in the player. */
  of: string;
  load: () => Promise<Sound>;
  /** The word in the label, such as "recording". */
  noun?: string;
  size?: 24 | 28 | 32;
  /** Without a border until it plays, for rows that have other icons beside it. */
  plain?: boolean;
  onPlaying?: () => void;
}

export function PlayButton({
  of,
  load,
  noun = "recording",
  size = 28,
  plain,
  onPlaying,
}: PlayButtonProps) {
  const isLoaded = usePlayer(({ key }) => key === of);
  const state = usePlayer((player) => (player.key === of ? player.state : "paused"));
  const plays = state === "playing";
  const Icon = plays ? Pause : Play;
  const label = `${plays ? "Pause" : "Play"} ${noun}`;
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      aria-busy={state === "loading" || undefined}
      onClick={async (event) => {
        event.stopPropagation();
        if (await togglePlaying(of, load)) onPlaying?.();
      }}
      style={{ width: size, height: size }}
      className={classes(
        "inline-flex shrink-0 items-center justify-center rounded-full border transition-colors aria-busy:animate-breathe",
        isLoaded
          ? "border-accent bg-sheet text-accent-ink"
          : plain
            ? "border-transparent text-ink hover:bg-fill"
            : "border-edge bg-sheet text-ink hover:border-edge-strong hover:bg-quiet",
      )}
    >
      <Icon size={size === 32 ? 14 : 12} />
    </button>
  );
}
