/** What the desktop and the account service say to each other about the home screen. */

/** A count for each of the last 30 days, today last, and the sum of the last seven. */
export interface DaySeries {
  series_30d: number[];
  delta_7d: number;
}

export interface DashboardSummary {
  contacts: DaySeries;
  open_deals: DaySeries;
  won_deals: DaySeries;
  messages: DaySeries;
}

export interface StageFigures {
  id: string;
  name: string;
  color: string | null;
  count: number;
  value_cents: number;
}

/** An open deal without a change for longer has gone quiet. */
export const STALE_DEAL_DAYS = 30;

export interface DashboardFigures {
  contact_count: number;
  /** The stages in which a deal is neither won nor lost, in their order. */
  open_stages: StageFigures[];
  open_count: number;
  quiet_count: number;
  won_count: number;
  won_cents: number;
  summary: DashboardSummary;
}
