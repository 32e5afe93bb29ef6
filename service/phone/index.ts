/**
 * The user's Twilio account, phone numbers and calls.
 *
 * Calls are answered by a function in the user's Twilio account, so also while this service sleeps (`answering/`):
 * `function.ts` runs there, by rules that follow from the settings. What became of them is asked of Twilio. Each ended
 * call, whoever took it, is stored by `keepCall` (`calls/calls.ts`). The window calls by Twilio's own client:
 * `renderer/phone/softphone/` keeps it registered and holds the one call that goes on, and pages open the dialer by
 * `openDialerWith` (`renderer/stores/phone.ts`). Recordings, wherever they stand, are played by
 * `renderer/records/calls/player.ts`, one at a time.
 *
 * Others change things at Twilio, too. What should be there is compared with what is (`looking.ts`), and where a number
 * went before we had it is remembered (`lines.ts`).
 */
import type { Area } from "../ground/area.ts";
import { accountRoutes } from "./account-routes.ts";
import { answering } from "./answering/hosting.ts";
import { answeringRoutes } from "./answering/routes.ts";
import { takingCalls } from "./answering/routing.ts";
import { adoptingCalls } from "./calls/adopting.ts";
import { asking, callEndedRoutes } from "./calls/asking.ts";
import { following } from "./calls/following.ts";
import { answeringMissed, missedTextRoutes } from "./calls/missed-text.ts";
import { fetching, forgetting, writingDown } from "./calls/recordings.ts";
import { callRoutes } from "./calls/routes.ts";
import { callSettingsRoutes } from "./calls/settings.ts";
import { leavingTwilio } from "./disconnecting.ts";
import { dropRoutes } from "./drops/routes.ts";
import { greetingRoutes, publicGreetingRoutes } from "./greetings/routes.ts";
import { partyRoutes } from "./live/parties.ts";
import { placingRoutes } from "./live/placing.ts";
import { looking } from "./looking.ts";
import { numberRoutes } from "./number-routes.ts";
import { phoneSteps, phoneTables } from "./schema.ts";
import { soundRoutes } from "./sounds/links.ts";
import { fetchingSpoken } from "./sounds/spoken.ts";

export const phone: Area = {
  steps: phoneSteps,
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
  leave: leavingTwilio,
  jobs: {
    "phone.greeting": fetchingSpoken,
    "phone.answer": answering,
    "phone.take": takingCalls,
    "phone.look": looking,
    "phone.ask": asking,
    "phone.recording": fetching,
    "phone.transcript": writingDown,
    "phone.forget": forgetting,
    "phone.follow": following,
  },
  listeners: { "phone.missed": answeringMissed, "phone.adopt": adoptingCalls },
};
