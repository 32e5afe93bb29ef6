/** Endpoints that connect outside calendars, and delete tasks together with their events there. */
import { z } from "zod";
import type {
  CalendarConnectionReply,
  CalendarSyncReply,
  GoogleCalendarEvent,
} from "../../../domain/api/calendar.ts";
import type { ConnectUrlReply } from "../../../domain/api/email.ts";
import type { TaskDeletion } from "../../../domain/api/tasks.ts";
import type { App } from "../../core/area.ts";
import { readQuery } from "../../core/http/read.ts";
import { startConnecting } from "../../core/providers/connecting.ts";
import type { Service } from "../../core/service.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { copiesFrom } from "../../tasks/copies.ts";
import { deleteTask } from "../../tasks/deletion.ts";
import { findTask, type TaskRow, taskById } from "../../tasks/rows.ts";
import {
  connectCalendar,
  connectionTo,
  disconnectCalendar,
  PROVIDERS,
  type Provider,
} from "./connections.ts";
import { entryName } from "./entries.ts";
import { eventsBetween, outsideLinkOf, storeFate } from "./events.ts";
import { syncCalendar, syncSoon } from "./sync.ts";

const PATHS: Record<Provider, string> = {
  google: "/integrations/google-calendar",
  microsoft: "/integrations/microsoft-calendar",
};

export function outsideRoutes(app: App, service: Service): void {
  for (const provider of ["google", "microsoft"] as const) connectionRoutes(app, service, provider);

  app.get(`${PATHS.google}/events`, (c) => {
    const { from, to } = readQuery(c, z.object({ from: z.string(), to: z.string() }));
    const events = eventsBetween(c.var.account, from, to);
    return c.json({ events } satisfies { events: GoogleCalendarEvent[] });
  });
  taskRoutes(app);
}

function connectionRoutes(app: App, service: Service, provider: Provider): void {
  const path = PATHS[provider];
  const party = PROVIDERS[provider];

  app.get(path, (c) => {
    const connection = connectionTo(c.var.account, provider);
    return c.json({
      configured: party.login(service.env) !== null,
      connected: connection !== undefined,
      email: connection?.email ?? null,
      last_sync_at: connection?.last_sync_at ?? null,
      last_sync_error: connection?.last_sync_error ?? null,
      needs_reconnect: connection?.needs_reconnect === 1,
      teams_available: connection?.has_teams === 1,
    } satisfies CalendarConnectionReply);
  });

  app.get(`${path}/connect-url`, (c) => {
    const { id } = c.var.account;
    const connect_url = startConnecting(service, {
      account: id,
      provider: party.login(service.env),
      scopes: party.scopes,
      what: "Connect this calendar",
      done(tokens) {
        service.account(id).write((tx) => {
          connectCalendar(tx, service, provider, tokens);
          syncSoon(tx, provider);
        });
      },
    });
    return c.json({ connect_url } satisfies ConnectUrlReply);
  });

  app.post(`${path}/sync`, async (c) => {
    const counts = await syncCalendar(service, c.var.account, provider);
    return c.json(counts satisfies CalendarSyncReply);
  });

  app.delete(path, (c) => {
    c.var.account.write((tx) => disconnectCalendar(tx, provider));
    return c.json({});
  });
}

const scope = z.enum(["occurrence", "future", "series"]).optional();
const deletion = z.object({
  scope,
  /** The day in the series that is meant, as in `series_date`. */
  date: z.iso.date().optional(),
  remove_from_google: z.literal("1").optional(),
});

/** When deleting a task, the user says whether its event in the outside calendar is deleted, too. */
function taskRoutes(app: App): void {
  app.get("/tasks/:id/google-link", (c) => {
    const { account } = c.var;
    const task = taskById(account, c.req.param("id"));
    const query = readQuery(c, z.object({ scope: z.literal("series").optional() }));
    return c.json(outsideLinkOf(account, copiesOf(account, task, query.scope)));
  });

  app.delete("/tasks/:id", (c) => {
    const { remove_from_google, ...which } = readQuery(c, deletion);
    const reply = c.var.account.write((tx): TaskDeletion => {
      const id = c.req.param("id");
      const task = findTask(tx, id);
      const copies = task ? copiesOf(tx, task, which.scope) : [];
      const { linked, organizer_is_you, calendars } = outsideLinkOf(tx, copies);
      storeFate(tx, copies, remove_from_google === "1" && organizer_is_you);
      deleteTask(tx, id, which.scope, which.date);
      return linked && remove_from_google && !organizer_is_you
        ? { google: "not_yours", calendars }
        : {};
    });
    return c.json(reply);
  });
}

/** Returns the names that the deleted dates have in outside calendars. */
function copiesOf(db: Db, task: TaskRow, which: z.infer<typeof scope>): string[] {
  const { recurrence_root: root, series_date: date } = task;
  if (!root || !which || which === "occurrence") return [entryName(task)];
  const copies = copiesFrom(db, root, which === "future" ? (date ?? "") : "");
  return copies.map(({ entry }) => entry);
}
