/** The endpoints of the user's hours, and of a mode that the user chooses for a while. */
import type { FrontdeskModeSettings } from "../../domain/api/frontdesk.ts";
import type { App } from "../core/area.ts";
import { readBody } from "../core/http/read.ts";
import { withBefore } from "../core/records/changes.ts";
import { refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import { applyNow, whyWaiting } from "../phone/answering/apply-now.ts";
import { modeChanges, modeSettings, saveModes } from "./modes.ts";

const DAYS = ["Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"];

export function modeRoutes(app: App, service: Service): void {
  app.get("/frontdesk-settings", (c) => {
    const { account } = c.var;
    const waiting_because = whyWaiting(service, account);
    const settings = { ...modeSettings(account, account.now()), waiting_because };
    return c.json(settings satisfies FrontdeskModeSettings);
  });

  app.patch("/frontdesk-settings", async (c) => {
    const patch = await readBody(c, withBefore(modeChanges));
    const { account } = c.var;
    for (const [day, ranges] of Object.entries(patch.hours?.days ?? {})) {
      if (ranges.every(([start, end]) => start !== end)) continue;
      throw refuse("INVALID_BODY", `On ${DAYS[Number(day)]}, the hours end when they begin.`);
    }
    account.write((tx) => saveModes(tx, patch));
    const waiting_because = await applyNow(service, account);
    const settings = { ...modeSettings(account, account.now()), waiting_because };
    return c.json(settings satisfies FrontdeskModeSettings);
  });
}
