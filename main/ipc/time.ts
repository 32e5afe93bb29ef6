/** Worked time and its timer. */
import { timeEntries } from "../../bridge/contract/time.ts";
import { workerApi } from "../account/worker-api.ts";
import { type Endpoint, serve } from "./endpoint.ts";

const pathOf = (id: string) => `/time-entries/${encodeURIComponent(id)}`;

export function registerTimeHandlers(endpoint: Endpoint): void {
  serve(endpoint, timeEntries, {
    list: (filter) => workerApi("/time-entries", { query: { ...filter } }),
    running: () => workerApi("/time-entries/running"),
    summary: (period) => workerApi("/time-entries/summary", { query: { ...period } }),
    create: (body = {}) => workerApi("/time-entries", { method: "POST", body }),
    start: (body = {}) => workerApi("/time-entries/start", { method: "POST", body }),
    stop: () => workerApi("/time-entries/stop", { method: "POST", body: {} }),
    update: (id, body = {}) => workerApi(pathOf(id), { method: "PATCH", body }),
    delete: (id) => workerApi(pathOf(id), { method: "DELETE" }),
  });
}
