/** Time that was worked. */
import { group, later } from "../operation.ts";

export const timeEntries = group("time-entries", {
  list: later(),
  running: later(),
  summary: later(),
  create: later(),
  start: later(),
  stop: later(),
  bill: later(),
  lines: later(),
  unbill: later(),
  update: later(),
  delete: later(),
});
