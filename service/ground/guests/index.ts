/** What the pages for guests of all areas share. Each area serves its own pages. */
import type { Area } from "../area.ts";
import { showErrorPages } from "./error-pages.ts";
import { servePageFiles } from "./frame.ts";

export const guests: Area = {
  /** Before those of the areas that have pages. */
  publicRoutes(app) {
    showErrorPages(app);
    servePageFiles(app);
  },
};
