/** Lets answers that arrive after a sign-out be told from those of the session that is running. */

let ended = 0;

/** To be asked before a call; the answer says whether the same session is still running. */
export function thisSession(): () => boolean {
  const mine = ended;
  return () => mine === ended;
}

export function endThisSession(): void {
  ended++;
}
