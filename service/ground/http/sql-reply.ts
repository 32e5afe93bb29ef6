/** A reply that is passed on as it comes in, as fast as the client takes it; the rest waits here. */
import { type Refusal, refuse } from "../refusal.ts";

export interface Reply {
  /** Resolves with the first piece, or rejects when there is none. */
  begun: Promise<ReadableStream<Uint8Array>>;
  add(piece: Uint8Array): void;
  end(): void;
  fail(refusal: Refusal): void;
  /** Nobody waits for it any more. */
  giveUp(): void;
  /** Bytes. */
  readonly unfetched: number;
  /** Whether all of it is fetched, or nobody will. */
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
