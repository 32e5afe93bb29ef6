// `npm run dev`: the program with developer tools, and a page that follows every change of its sources.
import { createServer } from "vite";
import { run } from "../main/app/index.ts";
import { ensureBrowser } from "./browser.ts";

await run({
  development: true,
  command: [process.execPath, import.meta.filename],
  args: process.argv.slice(2),
  async preparePage() {
    ensureBrowser();
    // The page comes from another address, so the news of changes needs the whole one.
    const server = await createServer({ server: { host: "127.0.0.1", port: 0 } });
    await server.listen();
    return server.resolvedUrls?.local[0] ?? "";
  },
}).catch((error: Error) => {
  console.error(error.message);
  process.exitCode = 1;
});
