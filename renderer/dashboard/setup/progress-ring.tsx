interface ProgressRingProps {
  done: number;
  total: number;
}

const RADIUS = 7;
const CIRCUMFERENCE = 2 * Math.PI * RADIUS;

export function ProgressRing({ done, total }: ProgressRingProps) {
  const share = total > 0 ? Math.min(done / total, 1) : 0;
  const circle = { cx: 9, cy: 9, r: RADIUS, fill: "none", strokeWidth: 2.5 };
  return (
    <svg aria-hidden="true" width="18" height="18" viewBox="0 0 18 18" className="-rotate-90">
      <circle {...circle} stroke="var(--edge)" />
      {share > 0 && (
        <circle
          {...circle}
          stroke={share === 1 ? "var(--success)" : "var(--accent)"}
          strokeLinecap="round"
          strokeDasharray={`${CIRCUMFERENCE * share} ${CIRCUMFERENCE}`}
          className="transition-[stroke-dasharray] duration-300"
        />
      )}
    </svg>
  );
}
