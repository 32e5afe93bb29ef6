/** The outer nodes of the logo, in a picture of 100 by 100 with its centre at 50, 50. */
export const MARK_NODES = [-90, 30, 150].map((degrees) => {
  const angle = (degrees * Math.PI) / 180;
  return { x: 50 + 35 * Math.cos(angle), y: 50 + 35 * Math.sin(angle) };
});

/** Returns the logo as SVG, for pages and documents that are written as text. */
export function brandMark(colour: string): string {
  const nodes = MARK_NODES.map(
    ({ x, y }) =>
      `<path d="M50 50L${x} ${y}" stroke-width="11"/><circle cx="${x}" cy="${y}" r="14" stroke="none"/>`,
  );
  return `<g transform="rotate(-15 50 50)" fill="${colour}" stroke="${colour}"><circle cx="50" cy="50" r="19" stroke="none"/>${nodes.join("")}</g>`;
}
