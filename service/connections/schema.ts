/** The tables of webhooks and of the keys of assistants. */
import { type Migration, recordTable } from "../core/store/migrations.ts";
import { goesWith, type Tables } from "../core/store/tables.ts";
import { mappingNames } from "./incoming/names.ts";
import { sendWaiting } from "./outgoing/deliveries.ts";
import { webhookById } from "./outgoing/webhooks.ts";

export const connectionMigrations: Migration[] = [
  {
    name: "connections:1",
    writtenAt: "2026-12-31T23:51",
    run: `
      ${recordTable(
        "webhooks",
        `name TEXT NOT NULL,
         url TEXT NOT NULL,
         description TEXT,
         -- Names as JSON, or ["*"].
         events TEXT NOT NULL,
         -- Encrypted.
         secret BLOB NOT NULL,
         is_active INTEGER NOT NULL DEFAULT 1,
         consecutive_failures INTEGER NOT NULL DEFAULT 0,
         last_delivered_at TEXT,
         last_status INTEGER`,
      )}
      ${recordTable(
        "webhook_deliveries",
        `subscription_id TEXT NOT NULL,
         event_type TEXT NOT NULL,
         -- Exactly what is posted. Emptied once it was delivered.
         body TEXT NOT NULL,
         causes TEXT NOT NULL,
         status TEXT NOT NULL DEFAULT 'pending',
         attempts INTEGER NOT NULL DEFAULT 0,
         -- The attempts since the delivery was last started again.
         round INTEGER NOT NULL DEFAULT 0,
         response_status INTEGER,
         response_body TEXT`,
      )}
      CREATE INDEX webhook_deliveries_listed ON webhook_deliveries (subscription_id, created_at);

      ${recordTable(
        "inbound_webhooks",
        `name TEXT NOT NULL,
         description TEXT,
         mapping_mode TEXT NOT NULL,
         mapping_json TEXT,
         -- The hash of the key in the link.
         key_hash TEXT NOT NULL UNIQUE,
         -- Encrypted.
         signing_secret BLOB,
         -- Addresses and ranges as JSON; empty for everybody.
         allowed_ips TEXT NOT NULL DEFAULT '[]',
         is_active INTEGER NOT NULL DEFAULT 1,
         consecutive_failures INTEGER NOT NULL DEFAULT 0,
         last_received_at TEXT`,
      )}
      ${recordTable(
        "inbound_deliveries",
        `webhook_id TEXT NOT NULL,
         status TEXT NOT NULL,
         source_ip TEXT,
         actions TEXT,
         error TEXT,
         -- By these a repeated post is recognized.
         body_hash TEXT NOT NULL,
         event_key TEXT`,
      )}
      CREATE INDEX inbound_deliveries_listed ON inbound_deliveries (webhook_id, created_at);

      ${recordTable(
        "assistant_keys",
        `name TEXT NOT NULL,
         prefix TEXT NOT NULL,
         -- Null for assistants that sign in, whose tokens change.
         key_hash TEXT UNIQUE,
         client_id TEXT,
         grant_id TEXT UNIQUE,
         last_used_at TEXT,
         revoked_at TEXT`,
      )}
    `,
  },
  {
    name: "connections:held",
    writtenAt: "2027-01-01T10:33",
    // Halvery has paused the webhook. Once it is resumed, it gets everything that happened meanwhile.
    run: "ALTER TABLE webhooks ADD COLUMN is_held INTEGER NOT NULL DEFAULT 0",
  },
  {
    name: "connections:turned-away",
    writtenAt: "2027-01-02T00:38",
    run: `
      -- The posts in a row that weren't taken. Posts with a wrong signature or address don't count.
      ALTER TABLE inbound_webhooks ADD COLUMN turned_away INTEGER NOT NULL DEFAULT 0;
      -- What was sent, if it wasn't taken.
      ALTER TABLE inbound_deliveries ADD COLUMN body TEXT;
      CREATE INDEX inbound_deliveries_kept ON inbound_deliveries (webhook_id, created_at) WHERE body IS NOT NULL;
    `,
  },
];

// Not in backups, because another service can't decrypt the secrets, and both places would do everything twice.
const OWN = { clients: "hidden", backup: "none", purged: false } as const;

export const connectionTables: Tables = {
  webhooks: {
    ...OWN,
    purged: true,
    reset: "kept",
    links: {},
    undone: (tx, id) => sendWaiting(tx, webhookById(tx, id)),
  },
  webhook_deliveries: {
    ...OWN,
    reset: "emptied",
    links: { subscription_id: goesWith("webhooks") },
  },
  inbound_webhooks: { ...OWN, purged: true, reset: "kept", links: {}, names: mappingNames },
  inbound_deliveries: {
    ...OWN,
    reset: "emptied",
    links: { webhook_id: goesWith("inbound_webhooks") },
  },
  assistant_keys: { ...OWN, reset: "kept", links: {} },
};
