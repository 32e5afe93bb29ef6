/** The hours and daily limits for the messages of all workflows. `sending/workflow-times.ts` applies them. */
import { z } from "zod";
import type { SendCaps } from "../../domain/api/workflows.ts";
import type { App } from "../core/area.ts";
import { readBody } from "../core/http/read.ts";
import { mergeWithStored, withBefore } from "../core/records/changes.ts";
import { deleteSetting, readSetting, writeSetting } from "../core/settings/stored.ts";
import { accountDay } from "../core/settings/zone.ts";
import type { Account } from "../core/store/account.ts";
import {
  DEFAULT_CAPS,
  rescheduleWaiting,
  sentByWorkflows,
  WORKFLOW_CAPS,
  WORKFLOW_WINDOW,
} from "../sending/workflow-times.ts";
import { continueHeldRuns } from "./runs.ts";

const NO_CAPS = { email: null, sms: null };

export function limitRoutes(app: App): void {
  app.get("/workflows/send-caps", (c) => c.json(capsOf(c.var.account)));
  app.put("/workflows/send-caps", async (c) => {
    const changes = await readBody(c, withBefore(WORKFLOW_CAPS.schema.partial()));
    const { account } = c.var;
    const stored = capsOf(account).caps;
    const caps = { ...stored, ...mergeWithStored(stored, changes) };
    account.write((tx) => {
      writeSetting(tx, WORKFLOW_CAPS.key, caps);
      rescheduleWaiting(tx);
    });
    return c.json(capsOf(account));
  });

  const { key, schema } = WORKFLOW_WINDOW;
  app.get("/workflows/send-window", (c) =>
    c.json({ window: readSetting(c.var.account, key, schema) }),
  );
  app.put("/workflows/send-window", async (c) => {
    const body = await readBody(c, withBefore(z.object({ window: schema.nullable() })));
    const window = c.var.account.write((tx) => {
      const { window } = mergeWithStored({ window: readSetting(tx, key, schema) }, body);
      if (window) writeSetting(tx, key, window);
      else deleteSetting(tx, key);
      rescheduleWaiting(tx);
      continueHeldRuns(tx);
      return window;
    });
    return c.json({ window });
  });
}

function capsOf(account: Account): SendCaps {
  const today = accountDay(account);
  return {
    caps: readSetting(account, WORKFLOW_CAPS.key, WORKFLOW_CAPS.schema) ?? NO_CAPS,
    today: {
      email: sentByWorkflows(account, "email", today),
      sms: sentByWorkflows(account, "text", today),
    },
    defaults: DEFAULT_CAPS,
  };
}
