/** A reply that is sent on while it comes in. What the client hasn't fetched yet waits here. */
import { type Refusal, refuse } from "../refusal.ts";

export interface Reply {
  /** Resolves with the first piece. Rejects if there is none. */
  begun: Promise<ReadableStream<Uint8Array>>;
  add(piece: Uint8Array): void;
  end(): void;
  fail(refusal: Refusal): void;
  /** Call it when nobody waits for the reply any more. */
  giveUp(): void;
  /** Bytes that the client hasn't fetched yet. */
  readonly unfetched: number;
  /** True if the reply was fetched completely, or never will be. */
  readonly isOver: boolean;
}

export function openReply(): Reply {
  const { promise: begun, resolve, reject } = Promise.withResolvers<ReadableStream<Uint8Array>>();
  let state: "open" | "complete" | "given up" = "open";
  let controller: ReadableStreamDefaultController<Uint8Array>;
  const stream = new ReadableStream<Uint8Array>(
    {
      start(given) {
        controller = given;
      },
      cancel() {
        state = "given up";
      },
    },
    new ByteLengthQueuingStrategy({ highWaterMark: 0 }),
  );
  const unfetched = () => -(controller.desiredSize ?? 0);

  return {
    begun,
    add(piece) {
      if (state !== "open") return;
      controller.enqueue(piece);
      resolve(stream);
    },
    end() {
      if (state !== "open") return;
      state = "complete";
      controller.close();
    },
    fail(refusal) {
      if (state !== "open") return;
      state = "given up";
      reject(refusal);
      controller.error(refusal);
    },
    giveUp() {
      state = "given up";
      reject(refuse("INVALID_BODY", "The request broke off."));
    },
    get unfetched() {
      return unfetched();
    },
    get isOver() {
      return state === "given up" || (state === "complete" && unfetched() === 0);
    },
  };
}
