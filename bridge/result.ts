/** The reply of operations that return errors instead of rejecting. */
export type IpcResult<Payload extends object = object> = ({ ok: true } & Payload) | IpcFailure;

export interface IpcFailure {
  ok: false;
  /** Such as "NOT_FOUND". Screens decide by this code, never by the message. */
  code: string;
  message: string;
  /** The same as in `Failure` (`messages.ts`). */
  present?: object;
}
