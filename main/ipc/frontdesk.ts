import { aiCalls } from "../../bridge/contract/frontdesk.ts";
import { workerApiBytes } from "../account/worker-api.ts";
import { type Endpoint, serve } from "./endpoint.ts";
import { resultOf } from "./result.ts";

export function registerFrontdeskHandlers(endpoint: Endpoint): void {
  serve(endpoint, aiCalls, {
    recordingBlob: (id) =>
      resultOf("Could not load recording.", async () => ({
        mime: "audio/mpeg",
        bytes: await workerApiBytes(`/ai-calls/${encodeURIComponent(id)}/recording`),
      })),
  });
}
