/** Finds campaigns, workflows and webhooks that stopped by themselves, or keep failing. */
import type { StoppedConnection } from "../../domain/api/dashboard.ts";
import { DAY_MS, HOUR_MS } from "../../domain/durations.ts";
import { MAX_FAILURES } from "../connections/incoming/log.ts";
import { problemOf, type Stopped } from "../core/records/uses.ts";
import type { Db } from "../core/store/sqlite.ts";
import { timeAfter } from "../core/store/times.ts";
import { WARN_AT_FAILURES } from "../workflows/runs.ts";

/** Reports a campaign that can't send only if that began an hour ago, because it may pass by itself. */
export const findStoppedAutomations = (db: Db, anHourAgo: string): StoppedConnection[] => [
  ...campaigns(db, anHourAgo),
  ...workflows(db),
  ...outboundWebhooks(db),
  ...inboundWebhooks(db),
];

interface StoppedCampaign extends Stopped {
  id: string;
  name: string;
  kind: string;
  status: string;
  lets_wait: number;
}

/** True if somebody has waited for the first message of a paused campaign since `?2`. */
const LETS_WAIT = `(status = 'paused' AND enrolment_mode = 'ongoing' AND NOT is_over AND EXISTS (
  SELECT 1 FROM campaign_recipients r
  WHERE campaign_id = campaigns.id AND due_at < ?2 AND r.status = 'queued' AND done = '[]' AND r.deleted_at IS NULL))`;

const PEOPLE_WAIT =
  "New people have waited for its first message for more than a day. They get it once you resume the campaign.";

/** `stopped_in` is set if a tag or status of the audience was deleted. */
function campaigns(db: Db, anHourAgo: string): StoppedConnection[] {
  const stopped = db.all<StoppedCampaign>(
    `SELECT id, name, kind, status, problem, missing, ${LETS_WAIT} AS lets_wait FROM campaigns
     WHERE deleted_at IS NULL AND ((status = 'sending' AND stands_since < ?1)
       OR (status = 'paused' AND (problem IS NOT NULL OR stopped_in IS NOT NULL)) OR lets_wait)
     ORDER BY updated_at DESC`,
    anHourAgo,
    timeAfter(anHourAgo, HOUR_MS - DAY_MS),
  );
  return stopped.flatMap(({ id, name, kind, status, lets_wait, ...reasons }) => {
    const why = problemOf(reasons) ?? (lets_wait ? PEOPLE_WAIT : null);
    if (!why) return [];
    return {
      what: `The ${kind} “${name}” ${status === "paused" ? "is paused" : "can't send"}`,
      why,
      section: "emailIntegration?tab=campaigns",
      page: { path: `/campaigns/${id}`, label: `Open ${kind}` },
    };
  });
}

interface FailingWorkflow extends Stopped {
  id: string;
  name: string;
  is_active: number;
  fails: number;
  error: string | null;
}

/** Leaves out workflows that were edited after the last failure, because the user may have mended them. */
function workflows(db: Db): StoppedConnection[] {
  const failing = db.all<FailingWorkflow>(
    `SELECT w.id, w.name, w.is_active, w.problem, w.missing, w.consecutive_failures AS fails, r.error
     FROM workflows w LEFT JOIN workflow_runs r ON r.id = (
       SELECT id FROM workflow_runs WHERE workflow_id = w.id AND status = 'failed'
       ORDER BY created_at DESC, id DESC LIMIT 1)
     WHERE w.deleted_at IS NULL
       -- Looks for the last run only of these workflows, because the others may have thousands of runs.
       AND iif(w.is_active, w.consecutive_failures >= ${WARN_AT_FAILURES}, w.last_status = 'auto_paused')
       AND (NOT w.is_active OR w.updated_at <= r.updated_at)
     ORDER BY w.updated_at DESC`,
  );
  return failing.map(({ id, name, is_active, fails, error, ...stopped }) => ({
    what: `The workflow “${name}” ${is_active ? "keeps failing" : "is paused"}`,
    why:
      problemOf(stopped) ??
      // The cause may be mended elsewhere, for example in a campaign, and only the next run shows it.
      `It failed ${fails} times in a row${is_active ? ", and stays here until a run succeeds" : ""}. The last error: ${error ?? "no reason given"}`,
    // Leads to the workflows, also on older desktops.
    section: "workflows",
    page: { path: `/workflows?history=${id}`, label: "Open run history" },
  }));
}

function outboundWebhooks(db: Db): StoppedConnection[] {
  const held = db.all<{ name: string }>(
    "SELECT name FROM webhooks WHERE is_held = 1 AND is_active = 0 AND deleted_at IS NULL",
  );
  return held.map(({ name }) => ({
    what: `The webhook “${name}” is paused`,
    why: "Its receiver hasn't taken anything for more than half a day. Resume it once that works again. It then gets all that it has missed in the last 30 days.",
    section: "webhooks?tab=outbound",
  }));
}

interface FailingWebhook {
  name: string;
  is_active: number;
  error: string | null;
}

/** Low, because each post may be a lead. */
const MIN_TURNED_AWAY = 3;

function inboundWebhooks(db: Db): StoppedConnection[] {
  const failing = db.all<FailingWebhook>(
    `SELECT name, is_active, (
       SELECT error FROM inbound_deliveries WHERE webhook_id = w.id AND body IS NOT NULL
       ORDER BY created_at DESC, id DESC LIMIT 1) AS error
     FROM inbound_webhooks w WHERE deleted_at IS NULL AND iif(is_active,
       turned_away >= ${MIN_TURNED_AWAY}, consecutive_failures >= ${MAX_FAILURES})`,
  );
  return failing.map(({ name, is_active, error }) => ({
    what: `The inbound webhook “${name}” ${is_active ? "turns posts away" : "is paused"}`,
    why: is_active
      ? `Its last ${MIN_TURNED_AWAY} posts weren't taken, the last one with: ${error} Its deliveries show what was sent.`
      : `${MAX_FAILURES} posts in a row failed, so it takes no more of them. Once you resume it, most senders send again what was missed.`,
    section: "webhooks?tab=inbound",
  }));
}
