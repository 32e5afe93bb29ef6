/** Measures how smoothly the page moves. */

const FRAMES = 200;

interface Steps {
  begin: string;
  /** Runs in frame `i`. */
  each: string;
  end?: string;
}

/** Builds a script for the page. It returns the percentage of late frames. */
export const missedFrames = ({ begin, each, end = "" }: Steps) => `(async () => {
  ${begin}
  let last = await new Promise(requestAnimationFrame);
  let missed = 0;
  for (let i = 0; i < ${FRAMES}; i++) {
    ${each}
    const now = await new Promise(requestAnimationFrame);
    if (now - last > 17) missed++;
    last = now;
  }
  ${end}
  return (100 * missed) / ${FRAMES};
})()`;
