/** The tables of workflows and their runs. */
import { z } from "zod";
import { listOfMissing } from "../core/records/uses.ts";
import { type Migration, recordTable } from "../core/store/migrations.ts";
import { goesWith, outlives, type Tables } from "../core/store/tables.ts";
import { json, jsonOf, listOfTexts, oneOf } from "../core/store/values.ts";
import { workflowNames } from "./names.ts";
import { workflowMessages } from "./sent-messages.ts";

export const workflowMigrations: Migration[] = [
  {
    name: "workflows:1",
    writtenAt: "2026-12-31T23:46",
    run: `
      -- trigger_config, condition and steps are JSON.
      ${recordTable(
        "workflows",
        `name TEXT NOT NULL,
         description TEXT,
         is_active INTEGER NOT NULL DEFAULT 1,
         trigger_type TEXT NOT NULL,
         trigger_event TEXT,
         trigger_config TEXT,
         condition TEXT,
         steps TEXT NOT NULL,
         consecutive_failures INTEGER NOT NULL DEFAULT 0,
         last_status TEXT,
         last_run_at TEXT,
         last_fired_at TEXT`,
      )}
      -- Each event looks here for workflows that it starts.
      CREATE INDEX workflows_listening ON workflows (trigger_event) WHERE is_active = 1 AND deleted_at IS NULL;

      ${recordTable(
        "workflow_runs",
        `workflow_id TEXT NOT NULL,
         status TEXT NOT NULL,
         triggered_by TEXT NOT NULL,
         entity_type TEXT,
         entity_id TEXT,
         event TEXT,
         payload TEXT,
         -- The events and workflows that led to this run, as JSON.
         causes TEXT NOT NULL,
         after_step TEXT,
         -- The end of its wait.
         resumes_at TEXT,
         results TEXT NOT NULL DEFAULT '[]',
         outputs TEXT NOT NULL DEFAULT '{}',
         error TEXT`,
      )}
      CREATE INDEX workflow_runs_listed ON workflow_runs (workflow_id, created_at);
      CREATE INDEX workflow_runs_paused ON workflow_runs (workflow_id) WHERE status = 'paused';
    `,
  },
  {
    name: "workflows:problems",
    writtenAt: "2027-01-01T09:55",
    // The reason why the workflow is paused, as a sentence.
    run: "ALTER TABLE workflows ADD COLUMN problem TEXT",
  },
  {
    name: "workflows:too-late",
    writtenAt: "2027-01-01T10:21",
    run: "ALTER TABLE workflow_runs ADD COLUMN sends_until TEXT",
  },
  {
    name: "workflows:waiting",
    writtenAt: "2027-01-01T10:31",
    // Each change of a record looks here for runs that wait for one of its dates.
    run: "CREATE INDEX workflow_runs_waiting ON workflow_runs (entity_id) WHERE status = 'paused'",
  },
  {
    name: "workflows:for-day",
    writtenAt: "2027-01-01T18:40",
    run: "ALTER TABLE workflow_runs ADD COLUMN is_for_day INTEGER NOT NULL DEFAULT 0",
  },
  {
    name: "workflows:doubles",
    writtenAt: "2027-01-01T18:41",
    run: `
      -- The contact that the run began with. After a merge, the runs of both contacts are about the one that is kept.
      ALTER TABLE workflow_runs ADD COLUMN began_for TEXT;
      UPDATE workflow_runs SET began_for = entity_id;
    `,
  },
  {
    name: "workflows:resumes",
    writtenAt: "2027-01-01T18:59",
    run: `
      -- 1 if the workflow was paused because something that it uses was deleted. It continues once that is restored.
      ALTER TABLE workflows ADD COLUMN resumes INTEGER NOT NULL DEFAULT 0;
      UPDATE workflows SET resumes = 1 WHERE problem IS NOT NULL AND last_status = 'auto_paused' AND consecutive_failures < 20;
    `,
  },
  {
    name: "workflows:problem-codes",
    writtenAt: "2027-01-01T19:30",
    run: `
      ALTER TABLE workflows ADD COLUMN missing TEXT;
      ALTER TABLE workflow_runs ADD COLUMN problem_code TEXT;
    `,
  },
  {
    name: "workflows:waited-days",
    writtenAt: "2027-01-02T00:25",
    run: "ALTER TABLE workflow_runs ADD COLUMN has_waited_days INTEGER NOT NULL DEFAULT 0",
  },
  {
    name: "workflows:due",
    writtenAt: "2027-01-02T05:50",
    run: "ALTER TABLE workflow_runs ADD COLUMN due_at TEXT",
  },
];

const OWN = { clients: "hidden", reset: "emptied", purged: true } as const;

export const workflowTables: Tables = {
  workflows: {
    ...OWN,
    backup: "replaced",
    links: {},
    names: workflowNames,
    messages: workflowMessages,
    values: {
      trigger_type: oneOf(["entity_event", "scheduled", "inbound_webhook", "manual"]),
      trigger_config: jsonOf(z.looseObject({ recurrence: z.string() }), "a schedule"),
      condition: jsonOf(z.looseObject({}).nullable(), "a condition"),
      missing: listOfMissing,
      steps: jsonOf(
        z.array(z.looseObject({ id: z.string(), type: z.string() })),
        "a list of steps",
      ),
    },
  },
  // `after-restore.ts` decides which runs of a backup go on, so that nobody gets anything twice.
  workflow_runs: {
    ...OWN,
    backup: "stays",
    waiting: "status = 'paused'",
    links: {
      workflow_id: goesWith("workflows"),
      entity_id: outlives(["contacts", "companies", "deals"], {
        kind: "entity_type",
        forgotten: true,
      }),
    },
    values: {
      status: oneOf(["paused"]),
      payload: json,
      causes: listOfTexts,
      results: jsonOf(
        z.array(z.looseObject({ id: z.string(), type: z.string(), status: z.string() })),
        "a list of results",
      ),
      outputs: jsonOf(
        z.record(z.string(), z.looseObject({ output: z.looseObject({}) })),
        "readable",
      ),
    },
  },
};
