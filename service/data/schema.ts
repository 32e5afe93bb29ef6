import type { Migration } from "../core/store/migrations.ts";
import { replaceFormerSentences } from "./former-sentences.ts";

export const dataMigrations: Migration[] = [
  {
    name: "data:1",
    writtenAt: "2026-12-31",
    run: `
      -- Imports find contacts without an email address by these, and deals by their title.
      CREATE INDEX contacts_phone_end ON contacts (substr(phone_digits, -10)) WHERE deleted_at IS NULL;
      CREATE INDEX contacts_phone_secondary_end ON contacts (substr(phone_secondary_digits, -10))
        WHERE deleted_at IS NULL;
      CREATE INDEX deals_title ON deals (title);

      CREATE TABLE done_requests (id TEXT PRIMARY KEY, reply TEXT NOT NULL, created_at TEXT NOT NULL);
    `,
  },
  {
    name: "data:2",
    writtenAt: "2027-01-01T19:10",
    run: `
      CREATE INDEX done_requests_created ON done_requests (created_at);
      -- Replies to repeated requests are encrypted from now on, so the former ones are deleted. Their requests still
      -- don't run twice.
      DELETE FROM done_requests WHERE id LIKE '/% done';
    `,
  },
  // The migrations of the areas have just added the columns for the codes.
  { name: "data:problem-codes", writtenAt: "2027-01-01T19:31", run: replaceFormerSentences },
];
