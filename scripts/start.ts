// `npm start`: the program as its users run it.
import { run } from "../main/app/index.ts";
import { ensureBrowser } from "./browser.ts";
import { builtPage, builtService } from "./built.ts";

await run({
  development: false,
  command: [process.execPath, import.meta.filename],
  args: process.argv.slice(2),
  prepare: ensureBrowser,
  page: () => builtPage(),
  service: builtService,
});
