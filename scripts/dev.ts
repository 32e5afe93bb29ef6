// `npm run dev` starts the program with developer tools. The page reloads when its sources change.
import { once } from "node:events";
import { type AddressInfo, createServer as createNetServer } from "node:net";
import { createServer } from "vite";
import { run } from "../main/app/index.ts";
import { ensureBrowser } from "./browser.ts";

await run({
  development: true,
  command: [process.execPath, import.meta.filename],
  args: process.argv.slice(2),
  prepare: ensureBrowser,
  async page() {
    // The page is served by the shell, so Vite has to tell it the address that reports changes.
    const host = "127.0.0.1";
    const port = await freePort();
    const ws = { host, clientPort: port };
    const server = await createServer({ server: { host, port, strictPort: true, ws } });
    await server.listen();
    return `http://${host}:${port}`;
  },
});

async function freePort(): Promise<number> {
  const probe = createNetServer().listen(0, "127.0.0.1");
  await once(probe, "listening");
  const { port } = probe.address() as AddressInfo;
  probe.close();
  return port;
}
