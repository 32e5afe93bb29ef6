/** Updates the databases of accounts, one after another, in a process of its own. `updates.ts` starts it. */

import { areas } from "./areas.ts";
import { openUpToDate } from "./core/account-files.ts";

const migrations = areas.flatMap((area) => area.migrations ?? []);

process.on("disconnect", () => process.exit());
process.on("message", (path: string) => {
  try {
    openUpToDate(path, migrations).close();
  } catch {
    // The service gets the same error when it opens the file, and reports it.
  }
  // Ends when the service no longer listens.
  process.send?.("done", undefined, undefined, (error) => error && process.exit());
});
