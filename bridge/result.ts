/** The reply of operations that tell a failure instead of rejecting. */
export type IpcResult<Payload extends object = object> = ({ ok: true } & Payload) | IpcFailure;

export interface IpcFailure {
  ok: false;
  /** Upper-case words joined by underscores, by which a screen may decide. */
  code: string;
  /** The text to show. */
  message: string;
  /** As with failures that reject (`messages.ts`). */
  present?: object;
}
