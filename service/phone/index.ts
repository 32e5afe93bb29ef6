/** The user's Twilio account and phone numbers. */
import type { Area } from "../area.ts";
import { accountRoutes, disconnect } from "./account-routes.ts";
import { fetchingGreeting, greetingRoutes, publicGreetingRoutes } from "./greetings.ts";
import { numberRoutes } from "./number-routes.ts";
import { phoneSteps, phoneTables } from "./schema.ts";

export const phone: Area = {
  steps: phoneSteps,
  tables: phoneTables,
  routes(app, service) {
    accountRoutes(app, service);
    numberRoutes(app, service);
    greetingRoutes(app, service);
  },
  publicRoutes: publicGreetingRoutes,
  leave: disconnect,
  jobs: { "phone.greeting": fetchingGreeting },
};
