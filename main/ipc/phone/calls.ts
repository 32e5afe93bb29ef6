import { voicemail } from "../../../bridge/contract/phone.ts";
import { workerApiBytes } from "../../account/worker-api.ts";
import { type Endpoint, serve } from "../endpoint.ts";

export function registerCallsHandlers(endpoint: Endpoint): void {
  serve(endpoint, voicemail, {
    recording: (id) => workerApiBytes(`/calls/${encodeURIComponent(id)}/recording`),
  });
}
