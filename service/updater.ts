/** Brings accounts' files up to date, one after another; `updates.ts` starts it. It ends with the service. */

import { areas } from "./areas.ts";
import { openUpToDate } from "./ground/account-files.ts";

const steps = areas.flatMap((area) => area.migrations ?? []);

process.on("disconnect", () => process.exit());
process.on("message", (path: string) => {
  try {
    openUpToDate(path, steps).close();
  } catch {
    // The service meets the same when it opens the file, and tells it.
  }
  // The service may have ended meanwhile.
  process.send?.("done", undefined, undefined, (error) => error && process.exit());
});
