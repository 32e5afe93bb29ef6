/** What billing does by itself, each morning of the account. */
import { nextTime } from "../../../domain/due-times.ts";
import { type JobHandlers, schedule } from "../../ground/jobs/jobs.ts";
import { accountZone } from "../../ground/settings/zone.ts";
import type { Tx } from "../../ground/store/account.ts";
import { askStripe } from "../cards/events.ts";
import { noteFailures } from "../mails/noted.ts";
import { refreshRates } from "../setup/rates.ts";
import { sendJob } from "./automatic.ts";
import { remind } from "./reminders.ts";
import { repeatInvoices, repeatJob } from "./repeats.ts";

const MORNING = "08:00";

export const billingJobs: JobHandlers = {
  "billing.day": {
    async run({ service, account }) {
      noteFailures(account);
      await repeatInvoices(account);
      // Customers may have paid by card while nobody was there.
      await remind(service, account, { isSure: await askStripe(service, account) });
      // Yesterday's rates do until tomorrow.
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
