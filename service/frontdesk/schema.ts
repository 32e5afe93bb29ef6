import { z } from "zod";
import { type Migration, recordTable } from "../core/store/migrations.ts";
import { goesWith, outlives, type Tables } from "../core/store/tables.ts";
import { json, jsonOf } from "../core/store/values.ts";
import { updateAgentSoon } from "./agent/account.ts";

export const frontdeskMigrations: Migration[] = [
  {
    name: "frontdesk:1",
    writtenAt: "2026-12-31T23:50",
    run: `
      -- The user's ElevenLabs account with its encrypted key, and the agent there.
      ${recordTable(
        "agent_accounts",
        `api_key BLOB NOT NULL,
         agent_id TEXT NOT NULL,
         -- The hash of the setup that the agent has.
         told TEXT,
         -- A message for the user.
         problem TEXT,
         -- When the agent's conversations were last fetched.
         asked_at TEXT`,
      )}
      ${recordTable(
        "ai_calls",
        `call_sid TEXT NOT NULL,
         -- Null while nobody has picked up.
         conversation_id TEXT,
         direction TEXT NOT NULL,
         contact_id TEXT,
         -- The number of the other party.
         phone_number TEXT,
         started_at TEXT NOT NULL,
         ended_at TEXT,
         duration_seconds INTEGER NOT NULL DEFAULT 0,
         cost_cents INTEGER,
         status TEXT NOT NULL,
         outcome TEXT,
         summary TEXT,
         next_steps TEXT,
         playbook_key TEXT,
         -- JSON.
         transcript TEXT NOT NULL DEFAULT '[]',
         recording_file TEXT,
         -- 1 with a recording, 0 without, null while that is unknown.
         is_recorded INTEGER,
         -- When the call was summarized and its follow-ups began.
         settled_at TEXT`,
      )}
      CREATE UNIQUE INDEX ai_calls_sid ON ai_calls (call_sid);
      CREATE INDEX ai_calls_started ON ai_calls (started_at);
      CREATE INDEX ai_calls_contact ON ai_calls (contact_id, started_at);
      CREATE INDEX ai_calls_recording ON ai_calls (recording_file);
      ${recordTable(
        "followup_rules",
        `outcome TEXT NOT NULL,
         action_type TEXT NOT NULL,
         action_body TEXT NOT NULL,
         delay_hours INTEGER NOT NULL DEFAULT 0,
         enabled INTEGER NOT NULL DEFAULT 1,
         playbook_key TEXT`,
      )}
      CREATE UNIQUE INDEX followup_rules_outcome ON followup_rules (outcome, coalesce(playbook_key, ''));
      -- Scripts for calls that the agent makes, as JSON.
      ${recordTable("playbooks", "key TEXT NOT NULL, content TEXT NOT NULL")}
      CREATE UNIQUE INDEX playbooks_key ON playbooks (key);
      ${recordTable(
        "scheduled_calls",
        `contact_id TEXT NOT NULL,
         playbook_key TEXT,
         scheduled_at TEXT NOT NULL,
         status TEXT NOT NULL DEFAULT 'scheduled',
         error_message TEXT`,
      )}
      CREATE INDEX scheduled_calls_contact ON scheduled_calls (contact_id);
    `,
  },
  {
    name: "frontdesk:2",
    writtenAt: "2026-12-31T23:52",
    run: `
      -- Conversations with a language model about new playbooks. Both columns hold JSON.
      ${recordTable("playbook_drafts", "playbook_key TEXT, messages TEXT NOT NULL, playbook TEXT")}
    `,
  },
  {
    name: "frontdesk:3",
    writtenAt: "2026-12-31T23:53",
    run: `
      CREATE INDEX ai_calls_conversation ON ai_calls (conversation_id, settled_at);
      -- For totals, which are calculated without reading the transcripts.
      CREATE INDEX ai_calls_sums ON ai_calls (started_at, deleted_at, cost_cents, duration_seconds);
      DROP INDEX ai_calls_started;
    `,
  },
  {
    name: "frontdesk:4",
    writtenAt: "2027-01-01T00:10",
    run: `
      -- Until then, somebody whom the agent has called may pick up.
      ALTER TABLE agent_accounts ADD COLUMN calls_until TEXT;
    `,
  },
  {
    name: "frontdesk:deleted playbooks",
    writtenAt: "2027-01-01T11:20",
    run: `
      -- A deleted playbook may be restored. Until then, another one may have its key.
      DROP INDEX playbooks_key;
      CREATE UNIQUE INDEX playbooks_key ON playbooks (key) WHERE deleted_at IS NULL;
    `,
  },
  {
    name: "frontdesk:whose calls",
    writtenAt: "2027-01-01T18:41",
    run: `
      -- When a call gets another contact, such as a caller who becomes one, the agent's part of the call does too.
      CREATE TRIGGER ai_calls_follow AFTER UPDATE OF contact_id ON calls
      WHEN NEW.contact_id IS NOT OLD.contact_id BEGIN
        UPDATE ai_calls SET contact_id = NEW.contact_id WHERE call_sid = NEW.call_sid;
      END;
    `,
  },
  {
    name: "frontdesk:waiting",
    writtenAt: "2027-01-02T00:30",
    // 1 for a call after which the caller waits for the user, until somebody has opened it, or called back.
    run: `
      ALTER TABLE ai_calls ADD COLUMN is_waiting INTEGER NOT NULL DEFAULT 0;
      CREATE INDEX ai_calls_waiting ON ai_calls (started_at) WHERE is_waiting = 1;
    `,
  },
];

const turns = z.array(z.object({ role: z.string(), text: z.string() }));

export const frontdeskTables: Tables = {
  agent_accounts: { clients: "hidden", reset: "kept", backup: "none", purged: false, links: {} },
  ai_calls: {
    clients: {},
    reset: "emptied",
    backup: "replaced",
    purged: true,
    links: { contact_id: outlives("contacts", { forgotten: true }) },
    same: ["call_sid"],
    files: { recording_file: "free" },
    values: { transcript: jsonOf(turns, "a transcript") },
  },
  followup_rules: {
    clients: {},
    reset: "kept",
    backup: "added",
    purged: true,
    links: {},
    same: ["outcome", "playbook_key"],
  },
  playbooks: {
    clients: {},
    reset: "kept",
    backup: "added",
    purged: true,
    links: {},
    same: ["key"],
    undone: updateAgentSoon,
    values: { content: json },
  },
  playbook_drafts: { clients: "hidden", reset: "emptied", backup: "none", purged: true, links: {} },
  scheduled_calls: {
    clients: {},
    reset: "emptied",
    // Backups contain no jobs, so these calls would never be made.
    backup: "none",
    purged: true,
    links: { contact_id: goesWith("contacts") },
  },
};
