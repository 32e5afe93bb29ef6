/** The messages that the page and the main process send each other over their socket. */

export const BRIDGE_PATH = "/bridge";

export interface RequestMessage {
  id: number;
  channel: string;
  args: unknown[];
}

/** Says how many pieces of a reply the page has read, or that it doesn't need the rest. */
export type ProgressMessage = { id: number; read: number } | { id: number; dropped: true };

export type ReplyMessage =
  | PieceMessage
  | { id: number; complete: true }
  | { id: number; value: unknown }
  | { id: number; error: Failure };

/** What the page gets of an error: a message to show, and a code by which it can decide. */
export interface Failure {
  message: string;
  code?: string;
  /** The number of records that prevent the action. */
  count?: number;
  /** With the code "CHANGED": the present values of the fields that somebody else has changed. */
  present?: object;
}

/** A piece of a list's JSON text. Piece 0 starts the list, or starts it again. */
interface PieceMessage {
  id: number;
  piece: number;
  text: Uint8Array;
  /** The field names, in the first piece of a list whose rows hold only values. */
  names?: string[];
}

/** The main process sends it without a request. */
export interface PushMessage {
  push: string;
  args: unknown[];
}
