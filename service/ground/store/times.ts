/** Times as they are stored, as text. */

export const timeAfter = (time: string, wait: number): string =>
  new Date(Date.parse(time) + wait).toISOString();

/** Since 1970, as workflows and their connections tell them. */
export const secondsOf = (time: string | null): number | null =>
  time === null ? null : Math.floor(Date.parse(time) / 1_000);
