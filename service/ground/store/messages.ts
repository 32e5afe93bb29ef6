/** What messages that wait say about themselves, and what the area of their record answers (`sending/recheck.ts`). */
import type { Tx } from "./account.ts";

export interface About {
  table: string;
  id: string;
  /** From then on it would mislead, and is left out. */
  until?: string | null;
  /** It goes before `until` also on a day, or at an hour, at which workflows don't write. */
  isForDay?: boolean;
  /** What else the area has to know to answer. */
  as?: string;
}

export interface Recheck {
  /** Why it doesn't go out any more, in a sentence. */
  leftOut?: string;
  /** Where it goes by now, in place of the first address. */
  to?: string;
}

export interface Messages {
  recheck(tx: Tx, about: About, to: string): Recheck;
  /** True while nothing about the record may go, as while its workflow is paused. Messages wait, until `about.until` at most. */
  isHeld?(tx: Tx, id: string): boolean;
  /** Lets the record say so, too. The message itself does in any case. */
  leftOut?(tx: Tx, about: About, reason: string): void;
}
