/** The one file that knows who may sign in, and where each is signed in. No client's SQL ever reaches it. */
import { randomBytes } from "node:crypto";
import { type Connection, openSqlite } from "../store/sqlite.ts";
import { runSteps, type Step } from "../store/steps.ts";

export interface Identity {
  id: string;
  email: string;
  password_hash: string | null;
  email_verified_at: string | null;
  is_admin: number;
  created_at: string;
}

export interface Directory extends Connection {
  /** Signs session tokens; made with the file. */
  readonly tokenKey: Uint8Array;
}

export const directorySteps: Step[] = [
  {
    name: "directory:1",
    run: `
      CREATE TABLE keys (name TEXT PRIMARY KEY, value BLOB NOT NULL);
      CREATE TABLE identities (
        id TEXT PRIMARY KEY,
        email TEXT NOT NULL UNIQUE,
        password_hash TEXT,
        email_verified_at TEXT,
        is_admin INTEGER NOT NULL DEFAULT 0,
        created_at TEXT NOT NULL
      );
      CREATE TABLE sessions (
        id TEXT PRIMARY KEY,
        user_id TEXT NOT NULL,
        device TEXT,
        created_at TEXT NOT NULL,
        last_seen_at TEXT NOT NULL,
        ended_at TEXT
      );
      CREATE INDEX sessions_user ON sessions (user_id);
    `,
  },
];

export function openDirectory(path: string): Directory {
  const connection = openSqlite(path);
  runSteps(connection, directorySteps);
  connection.run("INSERT OR IGNORE INTO keys VALUES ('token', ?)", randomBytes(32));
  const { value } = connection.get<{ value: Uint8Array }>(
    "SELECT value FROM keys WHERE name = 'token'",
  ) as { value: Uint8Array };
  return { ...connection, tokenKey: value };
}
