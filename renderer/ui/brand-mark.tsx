/** The product's logo. It spins once after the window has opened, and pulses while calls are pending. */
import { useRef } from "react";
import { MARK_NODES } from "../../domain/brand-mark.ts";
import { classes } from "./classes.ts";
import { useBusyIndicator, useIntroSpin, useLoadingPulse } from "./mark-motion.ts";

interface BrandMarkProps {
  height?: number;
  className?: string;
  motion?: "none" | "auto" | "intro" | "loading";
}

export function BrandMark({ height = 24, className, motion = "none" }: BrandMarkProps) {
  const image = useRef<SVGSVGElement>(null);
  const busy = useBusyIndicator();
  const { angle, blur, running } = useIntroSpin(motion === "auto" || motion === "intro");
  useLoadingPulse(motion === "loading" || (motion === "auto" && busy && !running), image);
  return (
    <svg
      ref={image}
      role="img"
      aria-label="Halvery"
      viewBox="0 0 100 100"
      width={height}
      height={height}
      style={{
        transform: running ? `rotate(${angle.toFixed(2)}deg)` : undefined,
        filter: blur ? `blur(${blur.toFixed(2)}px)` : undefined,
      }}
      className={classes("shrink-0", className)}
    >
      <g transform="rotate(-15 50 50)" fill="var(--brand-mark)" stroke="var(--brand-mark)">
        <circle cx="50" cy="50" r="19" stroke="none" />
        {MARK_NODES.map(({ x, y }) => (
          <g key={x}>
            <line x1="50" y1="50" x2={x} y2={y} strokeWidth="11" />
            <circle cx={x} cy={y} r="14" stroke="none" />
          </g>
        ))}
      </g>
    </svg>
  );
}

export function BrandWordmark({ height = 28, className }: { height?: number; className?: string }) {
  return (
    <span className={classes("inline-flex items-center gap-2", className)}>
      <BrandMark height={height} />
      <span
        aria-hidden="true"
        className="font-semibold leading-none"
        style={{ fontSize: Math.round(height * 0.72) }}
      >
        Halvery
      </span>
    </span>
  );
}
