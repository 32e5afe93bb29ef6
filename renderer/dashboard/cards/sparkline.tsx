const WIDTH = 100;
const BASELINE = 22;
const MAX_HEIGHT = 20;

export function Sparkline({ series, color }: { series?: readonly number[]; color: string }) {
  return (
    <svg
      viewBox="0 0 100 24"
      preserveAspectRatio="none"
      aria-hidden="true"
      className="block h-6 w-full [&>*]:[vector-effect:non-scaling-stroke]"
    >
      {series?.some((count) => count > 0) ? (
        <polyline
          points={linePoints(series)}
          fill="none"
          stroke={color}
          strokeWidth={1.25}
          strokeLinecap="round"
          strokeLinejoin="round"
        />
      ) : (
        !!series?.length && (
          <line
            x1={0}
            x2={WIDTH}
            y1={BASELINE}
            y2={BASELINE}
            stroke="var(--line)"
            strokeDasharray="2 3"
          />
        )
      )}
    </svg>
  );
}

export function linePoints(series: readonly number[]): string {
  const highest = Math.max(1, ...series);
  return series
    .map((count, i) => {
      const x = (i / (series.length - 1)) * WIDTH;
      return `${x.toFixed(1)},${(BASELINE - (MAX_HEIGHT * count) / highest).toFixed(1)}`;
    })
    .join(" ");
}
