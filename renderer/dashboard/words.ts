/** Small phrases that several cards use. */

export const COULD_NOT_LOAD = "Couldn't load";
/** The notice at the top of the page names what failed and tries again. */
export const SEE_NOTICE = "See the notice above";

/** "+3 new this week", "no new this week" */
export const weekDeltaText = (count: number, noun: string): string =>
  `${count === 0 ? "no" : `+${count.toLocaleString()}`} ${noun} this week`;
