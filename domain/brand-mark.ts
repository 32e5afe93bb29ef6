/** Where the product's mark has its three outer nodes, around a centre at 50, 50 in a picture of 100 by 100. */
export const MARK_NODES = [-90, 30, 150].map((degrees) => {
  const angle = (degrees * Math.PI) / 180;
  return { x: 50 + 35 * Math.cos(angle), y: 50 + 35 * Math.sin(angle) };
});
