/** Documents for signing. */
import { group, later } from "../operation.ts";

export const documents = group("documents", {
  request: later(),
  pdf: later(),
  openPdf: later(),
});
