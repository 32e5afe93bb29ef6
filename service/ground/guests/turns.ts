/**
 * PDFs and pictures that guests have made, a few at once for each caller: the shop has only so many under way, and one
 * guest could else take them all from the others and from its owner.
 *
 *   inGuestsTurn(callerOf(c), () => service.workshop.run(…))
 */
import { turns } from "../http/turns.ts";

/** Longer than any of them may take. */
const LONGEST = 60_000;

export const inGuestsTurn = turns({ longest: LONGEST });
