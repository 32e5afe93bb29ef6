/** The two sockets of a page: one for frames of the main process, one for messages of the shell. */
import type { WebSocket } from "ws";
import { type FromPage, SHELL_PATH, type ToPage } from "./page/messages.ts";

export const SHELL_SOCKET = `${SHELL_PATH}socket`;

export interface PageSockets {
  /** What the server does with a new socket, by path. */
  readonly byPath: Record<string, (socket: WebSocket) => void>;
  /** Sends to the page that was used last. */
  tell(message: ToPage): void;
  push(frame: Uint8Array): void;
  isFocused(): boolean;
}

/** Handles the frames of one page. */
export interface BridgeEnd {
  receive(frame: Uint8Array): void;
  close(): void;
}

interface Options {
  bridgePath: string;
  connect(send: (frame: Uint8Array) => void): BridgeEnd;
  onMessage(message: FromPage): void;
}

export function listenToPages({ bridgePath, connect, onMessage }: Options): PageSockets {
  // An ordinary browser may show several pages. The one that was used last comes first.
  const bridges: WebSocket[] = [];
  const shells: WebSocket[] = [];
  const focused = new Set<WebSocket>();

  function putFirst(list: WebSocket[], socket: WebSocket): void {
    remove(list, socket);
    list.unshift(socket);
  }
  function remove(list: WebSocket[], socket: WebSocket): void {
    const at = list.indexOf(socket);
    if (at >= 0) list.splice(at, 1);
  }

  return {
    byPath: {
      [bridgePath](socket) {
        putFirst(bridges, socket);
        const end = connect((frame) => socket.send(frame));
        socket.on("message", (frame: Buffer) => end.receive(frame));
        socket.on("close", () => {
          remove(bridges, socket);
          end.close();
        });
      },
      [SHELL_SOCKET](socket) {
        putFirst(shells, socket);
        socket.on("close", () => {
          remove(shells, socket);
          focused.delete(socket);
        });
        socket.on("message", (text: Buffer) => {
          const message = JSON.parse(text.toString()) as FromPage;
          if ("focused" in message) {
            if (!message.focused) focused.delete(socket);
            else {
              focused.add(socket);
              putFirst(shells, socket);
            }
          } else onMessage(message);
        });
      },
    },
    tell: (message) => shells[0]?.send(JSON.stringify(message)),
    push: (frame) => bridges[0]?.send(frame),
    isFocused: () => focused.size > 0,
  };
}
