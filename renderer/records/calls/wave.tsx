/** The sound wave of the loaded recording. A click continues from that point. */
import { formatMinSec } from "../../ui/durations.ts";
import { playFrom, usePlayer } from "./player.ts";

const STEP_SECONDS = 5;

export function Wave({ of }: { of: string }) {
  const { key, at, length, wave } = usePlayer();
  if (key !== of) return null;
  const heard = length > 0 ? at / length : 0;
  return (
    <div
      role="slider"
      tabIndex={0}
      aria-label="Place in the recording"
      aria-valuemin={0}
      aria-valuemax={Math.round(length)}
      aria-valuenow={Math.round(at)}
      aria-valuetext={`${formatMinSec(at)} of ${formatMinSec(length)}`}
      onClick={(event) => {
        event.stopPropagation();
        const { left, width } = event.currentTarget.getBoundingClientRect();
        playFrom((length * (event.clientX - left)) / width);
      }}
      onKeyDown={(event) => {
        const step = { ArrowRight: STEP_SECONDS, ArrowLeft: -STEP_SECONDS }[event.key];
        if (!step) return;
        event.preventDefault();
        playFrom(Math.max(0, Math.min(length, at + step)));
      }}
      className="flex h-6 w-full cursor-pointer items-center justify-between overflow-hidden rounded-sm"
    >
      {wave.length === 0 && <span className="h-px w-full bg-edge" />}
      {wave.map((loud, bar) => (
        <span
          key={bar}
          style={{
            height: Math.max(2, Math.round(24 * loud)),
            background: bar / wave.length < heard ? "var(--accent)" : "var(--edge)",
          }}
          className="w-0.5 shrink-0 rounded-full max-md:odd:hidden"
        />
      ))}
    </div>
  );
}
