import { mkdtempSync, rmSync } from "node:fs";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { startHttpServer } from "./http-server.ts";

test("clients that don't read their reply are disconnected, but not those that wait for one", async () => {
  const dataDir = mkdtempSync(join(tmpdir(), "halvery-listen-"));
  const answer = async ({ url }: Request) => {
    if (url.endsWith("/long")) await pause(1_500);
    return new Response(url.endsWith("/long") ? "done" : Buffer.alloc(50_000_000));
  };
  const { port, close } = await startHttpServer(
    answer,
    { dataDir, host: "127.0.0.1", port: 0 },
    500,
  );
  onTestFinished(async () => {
    await close();
    rmSync(dataDir, { recursive: true });
  });

  const socket = connect(port, "127.0.0.1");
  socket.write("GET / HTTP/1.1\r\nhost: localhost\r\n\r\n");
  const address = `http://127.0.0.1:${port}`;
  expect(await (await fetch(`${address}/long`)).text()).toBe("done");
  let length = 0;
  socket.on("data", (piece) => {
    length += piece.length;
  });
  await new Promise((resolve) => socket.on("close", resolve).on("error", () => {}));
  expect(length).toBeLessThan(50_000_000);
});
