/** The parts of the ring. `from` and `length` are degrees, clockwise from the right. */
const PARTS = [
  { colour: "#4285F4", from: 0, length: 46 },
  { colour: "#34A853", from: 46, length: 104 },
  { colour: "#FBBC05", from: 150, length: 60 },
  { colour: "#EA4335", from: 210, length: 105 },
];

export function GoogleMark({ size = 16 }: { size?: number }) {
  return (
    <svg aria-hidden="true" viewBox="0 0 34 34" width={size} height={size} className="shrink-0">
      {PARTS.map(({ colour, from, length }) => (
        <circle
          key={colour}
          cx="17"
          cy="17"
          r="13.5"
          fill="none"
          stroke={colour}
          strokeWidth="6.6"
          pathLength="360"
          strokeDasharray={`${length} ${360 - length}`}
          strokeDashoffset={-from}
        />
      ))}
      <path d="M17 14h16.6v6.4H17z" fill="#4285F4" />
    </svg>
  );
}
