/** The only examples that can change: the user can start and stop the timer. */

import type {
  TimeEntry,
  TimeEntryFields,
  TimeEntryFilter,
  TimeSummary,
} from "../../../domain/api/time.ts";
import { HOUR_MS } from "../../../domain/durations.ts";
import { companies, deals, fromNow } from "./records.ts";

const MINUTE_SECONDS = 60;
const hoursAgo = (hours: number) => fromNow(-hours * HOUR_MS);
const HOURLY_CENTS = 8500;

function entry(id: string, started_at: string, minutes: number, deal = deals[0]): TimeEntry {
  const cents = Math.round((minutes / 60) * HOURLY_CENTS);
  return {
    id,
    started_at,
    duration_sec: minutes * MINUTE_SECONDS,
    running: false,
    description: null,
    contact_id: deal?.contact_id ?? null,
    company_id: deal?.company_id ?? null,
    deal_id: deal?.id ?? null,
    contact_name: deal?.contact_name ?? null,
    company_name: deal?.company_name ?? null,
    deal_title: deal?.title ?? null,
    billable: true,
    rate: "85.00",
    currency: "CAD",
    amount: (cents / 100).toFixed(2),
    amount_minor: cents,
    invoice_id: null,
    invoice_status: null,
    invoice_number: null,
  };
}

const WORK: [hoursAgo: number, minutes: number, deal: number, description: string][] = [
  [4, 95, 0, "Glue up the stair strings"],
  [6, 40, 2, "Call about the worktop"],
  [25, 210, 1, "Spray the kitchen fronts"],
  [30, 45, 3, "Measure the alcove"],
  [49, 660, 0, "Workshop"],
  [54, 30, 2, ""],
  [74, 120, 1, "Drawings"],
];

let entries: TimeEntry[] = WORK.map(([hours, minutes, deal, description], i) => ({
  ...entry(`t${i}`, hoursAgo(hours), minutes, deals[deal]),
  description: description || null,
}));

let running: TimeEntry | null = {
  ...entry("running", hoursAgo(0.62), 37, deals[1]),
  description: "Second coat",
  running: true,
  amount: null,
  amount_minor: null,
};

export const runningTime = () => ({ running });

export const rateOfTime = () => ({ rate: "85.00", currency: "CAD", is_last: true });

export function listTime({ contact_id, company_id, deal_id, from, to }: TimeEntryFilter = {}) {
  const found = [...(running ? [running] : []), ...entries].filter(
    (entry) =>
      (!contact_id || entry.contact_id === contact_id) &&
      (!company_id || entry.company_id === company_id) &&
      (!deal_id || entry.deal_id === deal_id) &&
      (!from || entry.started_at >= from) &&
      (!to || entry.started_at < to),
  );
  return { entries: found, total: found.length };
}

export function stopTime() {
  const stopped = running && { ...running, running: false };
  if (stopped) entries = [stopped, ...entries];
  running = null;
  return { stopped };
}

export function startTime(fields: TimeEntryFields = {}) {
  const { stopped } = stopTime();
  const { deal_id, description = null } = fields;
  const deal = deals.find(({ id }) => id === deal_id);
  running = { ...entry(`n${entries.length}`, hoursAgo(0), 0, deal), description, running: true };
  return { running, stopped };
}

export function summarizeTime(period: TimeEntryFilter = {}): TimeSummary {
  const found = listTime(period).entries.filter((entry) => !entry.running);
  const sumUp = (rows: TimeEntry[]) => {
    const total_sec = rows.reduce((sum, entry) => sum + entry.duration_sec, 0);
    const amount = ((total_sec / 3600) * (HOURLY_CENTS / 100)).toFixed(2);
    const unbilled_amount = rows.length > 0 ? [{ currency: "CAD", amount }] : [];
    return { total_sec, unbilled_sec: total_sec, unbilled_amount };
  };
  const totals = sumUp(found);
  return {
    totals: { ...totals, billable_sec: totals.total_sec },
    customers: companies.flatMap(({ id, name }) => {
      const rows = found.filter((entry) => entry.company_id === id);
      return rows.length > 0
        ? [{ key: id, name, company_id: id, contact_id: null, ...sumUp(rows) }]
        : [];
    }),
  };
}
