/**
 * Settings of a transaction. Each function returns the same transaction with one more setting, for the calls that it is
 * passed to:
 *
 *   createDeal(actingAs(tx, { kind: "workflow", id, name }), fields);
 *
 * Two more are `forStranger` (`sending/strangers.ts`) and `withUndo` (`records/undo.ts`).
 */
import type { Actor, Tx } from "./account.ts";

/** Writes for somebody other than the user at a screen. The activity log names them, and limits for sending depend on them. */
export const actingAs = (tx: Tx, by: Actor | undefined): Tx => ({ ...tx, by });

/** Publishes no events, so that bulk work such as an import starts no workflows and webhooks. */
export const withoutEvents = (tx: Tx): Tx => ({ ...tx, quiet: true });

/** Adds no lines to the activity log, because another line of it already describes the whole change. */
export const withoutLog = (tx: Tx): Tx => ({ ...tx, unlogged: true });

/** Names the events that led to a change. Its own events carry them on, so that workflows can't start each other for ever. */
export const causedBy = (tx: Tx, causes: readonly string[]): Tx => ({ ...tx, causes });

/** Writes as if it were the given time, because that is when it happened. */
export const asOf = (tx: Tx, time: string): Tx => ({ ...tx, now: time });
