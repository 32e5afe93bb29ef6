/**
 * The user's Twilio account, phone numbers and calls.
 *
 * A function in the user's Twilio account answers calls, so that this works while the service is off:
 * `answering/function.ts` runs there, with rules made from the settings. The service fetches ended calls from Twilio,
 * and stores each by `storeCall` (`calls/calls.ts`). The window calls with Twilio's own client:
 * `renderer/phone/softphone/` keeps it registered and holds the current call, and pages open the dialer by
 * `openDialerWith` (`renderer/stores/phone.ts`). `renderer/records/calls/player.ts` plays all recordings, one at a
 * time.
 *
 * Others change things at Twilio too. So `sync-twilio.ts` compares what should exist there with what does, and `lines.ts`
 * remembers the former addresses of each number.
 */
import type { Area } from "../core/area.ts";
import { accountRoutes } from "./account-routes.ts";
import { updateAnsweringJob } from "./answering/hosting.ts";
import { answeringRoutes } from "./answering/routes.ts";
import { routeCallsJob } from "./answering/routing.ts";
import { callEndedRoutes, fetchCallsJob } from "./calls/fetch-calls.ts";
import { followCallJob } from "./calls/follow-call.ts";
import { onContactSaved } from "./calls/link-contacts.ts";
import { missedTextRoutes, onCallCompleted } from "./calls/missed-text.ts";
import { deleteRecordingJob, fetchRecordingJob, transcribeJob } from "./calls/recordings.ts";
import { callRoutes } from "./calls/routes.ts";
import { callSettingsRoutes } from "./calls/settings.ts";
import { twilioCleanup } from "./disconnect.ts";
import { dropRoutes } from "./drops/routes.ts";
import { greetingRoutes, publicGreetingRoutes } from "./greetings/routes.ts";
import { partyRoutes } from "./live/parties.ts";
import { placingRoutes } from "./live/prepare-call.ts";
import { numberRoutes } from "./number-routes.ts";
import { phoneMigrations, phoneTables } from "./schema.ts";
import { soundRoutes } from "./sounds/links.ts";
import { fetchSpokenJob } from "./sounds/record-by-phone.ts";
import { syncJob } from "./sync-twilio.ts";

export const phone: Area = {
  migrations: phoneMigrations,
  tables: phoneTables,
  routes(app, service) {
    accountRoutes(app, service);
    numberRoutes(app, service);
    greetingRoutes(app, service);
    answeringRoutes(app, service);
    placingRoutes(app, service);
    partyRoutes(app, service);
    callRoutes(app, service);
    callSettingsRoutes(app);
    missedTextRoutes(app);
    dropRoutes(app, service);
  },
  publicRoutes(app, service) {
    publicGreetingRoutes(app, service);
    soundRoutes(app, service);
    callEndedRoutes(app, service);
  },
  onAccountClose: twilioCleanup,
  jobs: {
    "phone.greeting": fetchSpokenJob,
    "phone.answer": updateAnsweringJob,
    "phone.take": routeCallsJob,
    "phone.look": syncJob,
    "phone.ask": fetchCallsJob,
    "phone.recording": fetchRecordingJob,
    "phone.transcript": transcribeJob,
    "phone.forget": deleteRecordingJob,
    "phone.follow": followCallJob,
  },
  listeners: { "phone.missed": onCallCompleted, "phone.adopt": onContactSaved },
};
