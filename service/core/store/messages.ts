/**
 * Types for checking a waiting message once more before it is sent (`sending/recheck.ts`): the message names its record, and that
 * record's area decides.
 */
import type { Tx } from "./account.ts";
import type { Db } from "./sqlite.ts";

export interface About {
  table: string;
  id: string;
  /** After this time the message would be misleading, so it isn't sent. */
  until?: string | null;
  /** Sends the message before `until` even on a day, or at an hour, when workflows send nothing. */
  isForDay?: boolean;
  /**
   * Set for texts that mustn't wake anybody: "everywhere" if they could as well be sent in the morning, and "abroad" if the user
   * chose the hour, so that only people in other time zones may be asleep.
   */
  needsDaytime?: "everywhere" | "abroad";
  /** When the text was due, if not when it was written. The computer may have been off then. */
  due?: string;
  /** Anything else that the area has to know for its decision. */
  as?: string;
}

export interface Recheck {
  /** If set, the message isn't sent. Gives the reason in a sentence. */
  leftOut?: string;
  /** The address or number to use now, in place of the first one. */
  to?: string;
}

export interface Messages {
  recheck(tx: Tx, about: About, to: string): Recheck;
  /** If a reply makes the message wrong, returns how long it may wait for replies that can't be fetched yet. */
  waitsForReplies?(db: Db, about: About): "half an hour" | "a day" | undefined;
  /**
   * True while messages about the record have to wait, such as while its workflow is paused. They wait until `about.until` at
   * most.
   */
  isHeld?(tx: Tx, id: string): boolean;
  /** Stores the reason in the record, too. The message has it in any case. */
  leftOut?(tx: Tx, about: About, reason: string): void;
}
