/** When a message that is written now goes out. */

const GRACE_MS = 60_000;

/** Just missed is still in time: choosing takes a moment. */
export const isTooLate = (sendAt: string | null): boolean =>
  sendAt !== null && Date.parse(sendAt) < Date.now() - GRACE_MS;
