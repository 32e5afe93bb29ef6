import type { Client } from "../testing.ts";

/** Imports rows as the page of companies or deals does. Returns the reply. */
export const importRows = async <Reply>(
  client: Client,
  path: string,
  rows: object[],
  options: object = {},
) =>
  (await client.call<Reply>("POST", `/import/${path}`, { rows, custom_name: "File", ...options }))
    .body;
