/** What the pages for guests of all areas share. Each area serves its own pages. */
import type { Area } from "../area.ts";
import { servePageFiles } from "./frame.ts";

export const guests: Area = { publicRoutes: servePageFiles };
