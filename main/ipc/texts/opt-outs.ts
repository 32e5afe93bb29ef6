/** The do-not-text list. */
import { smsOptOuts } from "../../../bridge/contract/texts.ts";
import type { OptOutsAddedReply, OptOutsReply } from "../../../domain/api/texts.ts";
import { workerApi } from "../../account/worker-api.ts";
import { type Endpoint, serve } from "../endpoint.ts";

export function registerOptOutHandlers(endpoint: Endpoint): void {
  serve(endpoint, smsOptOuts, {
    list: () => workerApi<OptOutsReply>("/sms-optouts"),
    add: (phones, source) =>
      workerApi<OptOutsAddedReply>("/sms-optouts", { method: "POST", body: { phones, source } }),
    remove: (phone) => workerApi(`/sms-optouts/${encodeURIComponent(phone)}`, { method: "DELETE" }),
  });
}
