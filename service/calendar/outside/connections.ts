/** The user's calendars at Google and Microsoft. Their tokens are stored encrypted. */

import type { OutsideCalendar } from "../../core/providers/calendars.ts";
import {
  GOOGLE_CALENDAR_SCOPES,
  googleCalendar,
  googleForCalendars,
} from "../../core/providers/google-calendar.ts";
import { microsoft } from "../../core/providers/microsoft.ts";
import {
  MICROSOFT_CALENDAR_SCOPES,
  type MicrosoftCalendar,
  microsoftCalendar,
} from "../../core/providers/microsoft-calendar.ts";
import type { OAuthProvider, OAuthTokens } from "../../core/providers/oauth.ts";
import { refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { type Account, insert, type Tx, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { writeWhenFree } from "../../core/store/wait-until-free.ts";

export type Provider = "google" | "microsoft";

export interface Connection {
  id: string;
  provider: Provider;
  email: string | null;
  refresh_token: Uint8Array;
  cursor: string | null;
  cursor_since: string | null;
  last_sync_at: string | null;
  last_sync_error: string | null;
  needs_reconnect: 0 | 1;
  has_teams: 0 | 1;
}

interface Party {
  login: (env: Service["env"]) => OAuthProvider | null;
  scopes: string[];
  open: (env: Service["env"], accessToken: () => Promise<string>) => OutsideCalendar;
}

export const PROVIDERS: Record<Provider, Party> = {
  google: { login: googleForCalendars, scopes: GOOGLE_CALENDAR_SCOPES, open: googleCalendar },
  microsoft: { login: microsoft, scopes: MICROSOFT_CALENDAR_SCOPES, open: microsoftCalendar },
};

export const connectionTo = (db: Db, provider: Provider): Connection | undefined =>
  db.get(
    "SELECT * FROM outside_calendars WHERE provider = ? AND refresh_token IS NOT NULL",
    provider,
  );

/**
 * Keeps the stored events if it is the same calendar, so that none is imported twice. The connection gets a new id, so
 * that work for the former one ends.
 */
export function connectCalendar(
  tx: Tx,
  { secrets }: Service,
  provider: Provider,
  { email, refresh_token }: OAuthTokens,
): void {
  const before = tx.get<{ email: string | null }>(
    "SELECT email FROM outside_calendars WHERE provider = ?",
    provider,
  );
  if (before && before.email !== email) {
    tx.run("DELETE FROM outside_events WHERE provider = ?", provider);
  }
  tx.run("DELETE FROM outside_calendars WHERE provider = ?", provider);
  const sealed = secrets.seal(refresh_token, tx.userId);
  insert(tx, "outside_calendars", { provider, email, refresh_token: sealed });
}

export function disconnectCalendar(tx: Tx, provider: Provider): void {
  const connection = connectionTo(tx, provider);
  if (!connection) return;
  update(tx, "outside_calendars", connection.id, { refresh_token: null });
  forgetToken(connection);
}

/** Access tokens by the id of the connection. Each is valid for about an hour. */
const tokens = new Map<string, { token: string; until: number }>();
const MARGIN_MS = 5 * 60_000;

export const openCalendar = (service: Service, account: Account, connection: Connection) =>
  PROVIDERS[connection.provider].open(service.env, () => accessToken(service, account, connection));

export const openMicrosoft = (
  service: Service,
  account: Account,
  connection: Connection,
): MicrosoftCalendar =>
  microsoftCalendar(service.env, () => accessToken(service, account, connection));

/** The user may have disconnected the calendar, or connected another one, in the meantime. */
export function assertConnected(db: Db, { id, provider }: Connection): Connection {
  const connection = connectionTo(db, provider);
  if (connection?.id === id) return connection;
  throw refuse("NOT_FOUND", "This calendar is no longer connected.");
}

async function accessToken(service: Service, account: Account, opened: Connection) {
  const connection = assertConnected(account, opened);
  const { provider } = connection;
  const party = PROVIDERS[provider].login(service.env);
  if (!party) throw refuse("NOT_FOUND", "This isn't set up on this service.");
  const now = service.now().getTime();
  const cached = tokens.get(connection.id);
  if (cached && cached.until > now) return cached.token;
  const { secrets } = service;
  const sealed = secrets.open(connection.refresh_token, account.id);
  const fresh = await party.refresh(sealed, PROVIDERS[provider].scopes);
  // Each refresh may return a new token for the next one.
  await writeWhenFree(account, (tx) => {
    assertConnected(tx, connection);
    const refresh_token = secrets.seal(fresh.refresh_token, account.id);
    update(tx, "outside_calendars", connection.id, { refresh_token });
  });
  const until = now + fresh.expires_in * 1000 - MARGIN_MS;
  tokens.set(connection.id, { token: fresh.access_token, until });
  return fresh.access_token;
}

export const forgetToken = (connection: Connection): boolean => tokens.delete(connection.id);
