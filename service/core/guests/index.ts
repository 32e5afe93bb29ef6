/** Shared parts of the pages for guests. Each area serves its own pages. */
import type { Area } from "../area.ts";
import { showErrorPages } from "./error-pages.ts";
import { servePageFiles } from "./frame.ts";

export const guests: Area = {
  /** Must run before the routes of areas with pages. */
  publicRoutes(app) {
    showErrorPages(app);
    servePageFiles(app);
  },
};
