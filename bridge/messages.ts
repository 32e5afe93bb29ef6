/** The messages inside the frames of the socket between page and main process. */

export const BRIDGE_PATH = "/bridge";

export interface RequestMessage {
  id: number;
  channel: string;
  args: unknown[];
}

export type ReplyMessage =
  | { id: number; value: unknown }
  | { id: number; error: { message: string; code?: string; count?: number } };

/** The main process speaks unasked. */
export interface PushMessage {
  push: string;
  args: unknown[];
}
