/** Records each response with a status of 500 or more, by route and hour. */
import type { MiddlewareHandler } from "hono";
import { routePath } from "hono/route";
import type { ErrorBucket } from "../../domain/api/admin.ts";
import { addToAdminLog, DAYS_KEPT, daysAgo } from "../core/identity/admin-log.ts";
import type { Session } from "../core/identity/sessions.ts";
import type { Service } from "../core/service.ts";
import type { Db } from "../core/store/sqlite.ts";

const MAX_MESSAGE_LENGTH = 300;

export const recordFailures =
  (service: Service): MiddlewareHandler<{ Variables: { session?: Session } }> =>
  async (c, next) => {
    await next();
    const { status } = c.res;
    if (status < 500) return;
    try {
      storeFailure(service, {
        method: c.req.method,
        // The declared pattern, because the real path can contain ids and secret links.
        route: routePath(c, -1),
        status,
        userId: c.get("session")?.userId ?? "",
        message: c.error?.message.slice(0, MAX_MESSAGE_LENGTH),
      });
    } catch (error) {
      // A full disk may have caused the failure, and then prevents the record too.
      console.warn("[service] A failure could not be kept:", error);
    }
  };

interface Failure {
  method: string;
  route: string;
  status: number;
  userId: string;
  message?: string;
}

function storeFailure(service: Service, { method, route, status, userId, message }: Failure): void {
  const { directory, now } = service;
  const hour = now().toISOString().slice(0, 13);
  const isFirstToday = !directory.get(
    "SELECT 1 FROM server_failures WHERE hour >= ? AND method = ? AND route = ? AND status = ?",
    hour.slice(0, 10),
    method,
    route,
    status,
  );
  directory.run(
    `INSERT INTO server_failures (hour, method, route, status, user_id, count, message)
     VALUES (?, ?, ?, ?, ?, 1, ?)
     ON CONFLICT DO UPDATE SET count = count + 1, message = coalesce(excluded.message, message)`,
    hour,
    method,
    route,
    status,
    userId,
    message,
  );
  if (!isFirstToday) return;
  directory.run("DELETE FROM server_failures WHERE hour < ?", daysAgo(now(), DAYS_KEPT));
  const text = `${method} ${route} answered ${status} for the first time today`;
  addToAdminLog(service, { kind: "api", text, userId: userId || undefined });
}

export const failuresSince = (db: Db, time: string): number =>
  db.get<{ count: number }>(
    "SELECT coalesce(sum(count), 0) AS count FROM server_failures WHERE hour >= ?",
    time.slice(0, 13),
  )?.count ?? 0;

/** Most frequent first. */
export const failuresByDay = (db: Db, since: string): ErrorBucket[] =>
  db.all(
    `SELECT substr(hour, 1, 10) AS day, method, route, status, sum(count) AS count,
       count(DISTINCT nullif(user_id, '')) AS distinct_users, max(message) AS message
     FROM server_failures WHERE hour >= ?
     GROUP BY day, method, route, status ORDER BY sum(count) DESC, day DESC`,
    since.slice(0, 13),
  );
