// `npm run bench` measures speed and memory with a large account, and compares each figure with its limit. It takes
// about ten minutes on a quiet computer. `npm run bench -- email` measures only one part.
import { contactFigures } from "./bench/contacts.ts";
import { emailFigures } from "./bench/email.ts";
import { sharedFigures } from "./bench/shared.ts";
import { startFigures } from "./bench/start.ts";
import { yearsFigures } from "./bench/years.ts";
import { ensureBrowser } from "./browser.ts";

export interface Figure {
  name: string;
  value: number;
  most: number;
  /** "×" for ratios, "ms" or "MB". */
  unit: string;
}

const PARTS = {
  start: startFigures,
  program: contactFigures,
  email: emailFigures,
  shared: sharedFigures,
  years: yearsFigures,
};
const TIMEOUT_MS = 20 * 60_000;
const NAME_WIDTH = 84;

ensureBrowser();
// Ends the measured programs together with this process.
for (const signal of ["SIGINT", "SIGTERM"]) process.once(signal, () => process.exit(1));
setTimeout(() => {
  console.error("This takes too long, so it ends here.");
  process.exit(1);
}, TIMEOUT_MS).unref();

const wanted = process.argv.slice(2);
for (const [part, measure] of Object.entries(PARTS)) {
  if (wanted.length > 0 && !wanted.includes(part)) continue;
  for (const { name, value, most, unit } of await measure()) {
    const measured = `${value.toFixed(unit === "×" ? 1 : 0)} ${unit}`.padStart(8);
    const isFine = value <= most;
    console.log(`${name.padEnd(NAME_WIDTH)} ${measured}  ${isFine ? "ok" : `more than ${most}`}`);
    if (!isFine) process.exitCode = 1;
  }
}
