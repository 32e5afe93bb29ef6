/** The daily work of billing, each morning in the account's time zone. */
import { nextTime } from "../../../domain/due-times.ts";
import { type JobHandlers, schedule } from "../../core/jobs/jobs.ts";
import { accountZone } from "../../core/settings/zone.ts";
import type { Tx } from "../../core/store/account.ts";
import { syncStripe } from "../cards/events.ts";
import { logFailures } from "../emails/outcomes.ts";
import { refreshRates } from "../setup/rates.ts";
import { sendReminders } from "./reminders.ts";
import { repeatInvoices, repeatJob } from "./repeats.ts";
import { sendJob } from "./send-scheduled.ts";

const MORNING = "08:00";

export const billingJobs: JobHandlers = {
  "billing.day": {
    async run({ service, account }) {
      logFailures(account);
      await repeatInvoices(account);
      // Customers may have paid by card while the program was closed.
      await sendReminders(service, account, { isSure: await syncStripe(service, account) });
      // Without new rates, yesterday's stay.
      await refreshRates(service, account).catch(() => {});
      return planNextDay;
    },
    replan: planNextDay,
  },
  "billing.repeat": repeatJob,
  "billing.send": sendJob as JobHandlers[string],
};

function planNextDay(tx: Tx): void {
  const next = nextTime({ zone: accountZone(tx), time: MORNING }, Date.parse(tx.now)) as number;
  schedule(tx, { kind: "billing.day", key: "", dueAt: new Date(next).toISOString() });
}
