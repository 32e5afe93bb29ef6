const GRACE_MS = 60_000;

/** A minute late still counts as in time, because the user needs a moment to send the form. */
export const isTooLate = (sendAt: string | null): boolean =>
  sendAt !== null && Date.parse(sendAt) < Date.now() - GRACE_MS;
