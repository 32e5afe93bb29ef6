/** Bookable meetings, the private calendar feed, and bookings from other programs. */
import {
  calendarFeed,
  googleCalendar,
  meetingTypes,
  microsoftCalendar,
  zoom,
} from "../../bridge/contract/calendar.ts";
import { calendlyImport } from "../../bridge/contract/import.ts";
import type {
  BookingConflict,
  BookingReply,
  CalendarConnectionReply,
  CalendarSyncReply,
  MeetingType,
  MeetingTypesReply,
  SlotsReply,
} from "../../domain/api/calendar.ts";
import type { UserReply } from "../../domain/api/identity.ts";
import type { Shell } from "../../shell/shell.ts";
import { connectElsewhere } from "../account/connect-elsewhere.ts";
import { WorkerApiError, workerApi } from "../account/worker-api.ts";
import { type Endpoint, serve } from "./endpoint.ts";
import { failureResult, resultOf } from "./result.ts";

const path = (id: string, rest = "") => `/meeting-types/${encodeURIComponent(id)}${rest}`;

export function registerCalendarHandlers(
  endpoint: Endpoint,
  shell: Pick<Shell, "openExternal">,
): void {
  serve(endpoint, meetingTypes, meetingTypeHandlers, { logFailures: false });

  serve(endpoint, calendarFeed, {
    get: () => workerApi("/calendar-feed"),
    create: () => workerApi("/calendar-feed", { method: "POST" }),
    remove: () => workerApi("/calendar-feed", { method: "DELETE" }),
  });

  const elsewhere = (path: string) => ({
    status: () => workerApi<CalendarConnectionReply>(path),
    connect: () => connectElsewhere(shell, path),
    syncNow: () => workerApi<CalendarSyncReply>(`${path}/sync`, { method: "POST" }),
    disconnect: () => workerApi(path, { method: "DELETE" }),
  });
  const google = "/integrations/google-calendar";
  serve(endpoint, googleCalendar, {
    ...elsewhere(google),
    events: (from, to) => workerApi(`${google}/events`, { query: { from, to } }),
  });
  serve(endpoint, microsoftCalendar, elsewhere("/integrations/microsoft-calendar"));
  serve(endpoint, zoom, {
    status: () => workerApi("/integrations/zoom"),
    save: (body) => workerApi("/integrations/zoom", { method: "PUT", body }),
    test: () => workerApi("/integrations/zoom/test", { method: "POST" }),
    remove: () => workerApi("/integrations/zoom", { method: "DELETE" }),
  });

  serve(endpoint, calendlyImport, {
    preview: (rows, include_past) =>
      workerApi("/import/calendly/preview", { method: "POST", body: { rows, include_past } }),
    run: (rows, include_past) =>
      workerApi("/import/calendly", { method: "POST", body: { rows, include_past } }),
  });
}

const meetingTypeHandlers: Parameters<typeof serve<typeof meetingTypes>>[2] = {
  list: () =>
    resultOf("list failed", async () => {
      const { meeting_types, site } = await workerApi<MeetingTypesReply>("/meeting-types");
      return { items: meeting_types ?? [], site };
    }),
  create: (body) =>
    resultOf("create failed", async () => ({
      item: await workerApi<MeetingType>("/meeting-types", { method: "POST", body }),
    })),
  update: (id, body) =>
    resultOf("update failed", async () => ({
      item: await workerApi<MeetingType>(path(id), { method: "PATCH", body }),
    })),
  delete: (id) =>
    resultOf("delete failed", async () => {
      await workerApi(path(id), { method: "DELETE" });
    }),
  updateSlug: (slug) =>
    resultOf("slug update failed", () =>
      workerApi<UserReply>("/me", { method: "PATCH", body: { slug } }),
    ),
  async bookFor(id, booking) {
    try {
      const reply = await workerApi<BookingReply>(path(id, "/book"), {
        method: "POST",
        body: booking,
      });
      return { ok: true, booking_id: reply.booking_id, message: reply.confirmation_message };
    } catch (error) {
      const failure = failureResult(error, "booking failed");
      if (failure.code !== "CONFLICT") return failure;
      const body = error instanceof WorkerApiError ? error.body : null;
      const { conflicts = [] } = (body ?? {}) as { conflicts?: BookingConflict[] };
      return { ...failure, conflict: true, conflicts };
    }
  },
  getEmailSender: () =>
    resultOf("load failed", () => workerApi<{ sender: string }>("/meeting-types/email-sender")),
  setEmailSender: (sender) =>
    resultOf("save failed", () =>
      workerApi<{ sender: string }>("/meeting-types/email-sender", {
        method: "PUT",
        body: { sender },
      }),
    ),
  slots: (id, from, to) =>
    resultOf("could not load the open times", () =>
      workerApi<SlotsReply>(path(id, "/slots"), { query: { from, to } }),
    ),
};
