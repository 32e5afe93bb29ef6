import { googleCalendar, meetingTypes, microsoftCalendar } from "../../bridge/contract/calendar.ts";
import type {
  BookingConflict,
  BookingReply,
  MeetingType,
  MeetingTypesReply,
} from "../../domain/api/calendar.ts";
import type { Shell } from "../../shell/shell.ts";
import { openConnectPage } from "../account/connect-page.ts";
import { WorkerApiError, workerApi } from "../account/worker-api.ts";
import { type Endpoint, serve } from "./endpoint.ts";
import { failureResult, resultOf } from "./result.ts";

const path = (id: string, rest = "") => `/meeting-types/${encodeURIComponent(id)}${rest}`;

export function registerCalendarHandlers(
  endpoint: Endpoint,
  shell: Pick<Shell, "openExternal">,
): void {
  serve(endpoint, meetingTypes, meetingTypeHandlers, { logFailures: false });

  const connect = (path: string) => ({ connect: () => openConnectPage(shell, path) });
  serve(endpoint, googleCalendar, connect("/integrations/google-calendar"));
  serve(endpoint, microsoftCalendar, connect("/integrations/microsoft-calendar"));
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
  async bookFor(id, booking) {
    try {
      const request = { method: "POST", body: booking } as const;
      const reply = await workerApi<BookingReply>(path(id, "/book"), request);
      return { ok: true, booking_id: reply.booking_id, message: reply.confirmation_message };
    } catch (error) {
      const failure = failureResult(error, "booking failed");
      if (failure.code !== "CONFLICT") return failure;
      const body = error instanceof WorkerApiError ? error.body : null;
      const { conflicts = [] } = (body ?? {}) as { conflicts?: BookingConflict[] };
      return { ...failure, conflict: true, conflicts };
    }
  },
};
