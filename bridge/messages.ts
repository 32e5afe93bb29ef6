/** The messages inside the frames of the socket between page and main process. */

export const BRIDGE_PATH = "/bridge";

export interface RequestMessage {
  id: number;
  channel: string;
  args: unknown[];
}

/** How the answer to a request gets on: pieces of it that the page has read, or that it doesn't need the rest. */
export type ProgressMessage = { id: number; read: number } | { id: number; dropped: true };

export type ReplyMessage =
  | PieceMessage
  | { id: number; complete: true }
  | { id: number; value: unknown }
  | { id: number; error: Failure };

/** What the page learns of a failure: its message, and what a screen may decide by. */
export interface Failure {
  message: string;
  code?: string;
  /** How many records stand in the way. */
  count?: number;
  /** With the code "CHANGED": what stands now in the fields that somebody else has changed. */
  present?: object;
}

/** A piece of a list's JSON text. Number 0 begins the list, also one that had begun before. */
interface PieceMessage {
  id: number;
  piece: number;
  text: Uint8Array;
  /** In the first piece of a list whose rows lack them. */
  names?: string[];
}

/** The main process speaks unasked. */
export interface PushMessage {
  push: string;
  args: unknown[];
}
