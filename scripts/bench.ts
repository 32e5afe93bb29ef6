// `npm run bench`: what the program does with a large account, each figure beside what it may be at most.
import { contactFigures } from "./bench/contacts.ts";
import { emailFigures } from "./bench/email.ts";
import { sharedFigures } from "./bench/shared.ts";
import { startFigures } from "./bench/start.ts";
import { ensureBrowser } from "./browser.ts";

export interface Figure {
  name: string;
  value: number;
  most: number;
  /** "×" for ratios within this run, "ms", "MB". */
  unit: string;
}

ensureBrowser();
const figures = [
  ...(await startFigures()),
  ...(await contactFigures()),
  ...(await emailFigures()),
  ...(await sharedFigures()),
];
const width = Math.max(...figures.map((figure) => figure.name.length));
for (const { name, value, most, unit } of figures) {
  const measured = `${value.toFixed(unit === "×" ? 1 : 0)} ${unit}`.padStart(8);
  console.log(`${name.padEnd(width)} ${measured}  ${value <= most ? "ok" : `more than ${most}`}`);
}
process.exitCode = figures.every(({ value, most }) => value <= most) ? 0 : 1;
