/** The messages inside the frames of the socket between page and main process. */

export const BRIDGE_PATH = "/bridge";

export interface RequestMessage {
  id: number;
  channel: string;
  args: unknown[];
}

export type ReplyMessage = { id: number; value: unknown } | { id: number; error: Failure };

/** What the page learns of a failure: its message, and what a screen may decide by. */
export interface Failure {
  message: string;
  code?: string;
  /** How many records stand in the way. */
  count?: number;
  /** With the code "CHANGED": what stands now in the fields that somebody else has changed. */
  present?: object;
}

/** The main process speaks unasked. */
export interface PushMessage {
  push: string;
  args: unknown[];
}
