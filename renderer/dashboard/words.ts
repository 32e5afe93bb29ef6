export const COULD_NOT_LOAD = "Couldn't load";
/** The notice at the top of the page names what failed, and has a button to try again. */
export const SEE_NOTICE = "See the notice above";

/** Returns "+3 new this week" or "no new this week", for example. */
export const weekDeltaText = (count: number, noun: string): string =>
  `${count === 0 ? "no" : `+${count.toLocaleString()}`} ${noun} this week`;
