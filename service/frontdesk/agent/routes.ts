/** The endpoints of the user's ElevenLabs account, and of the brief. */
import { z } from "zod";
import type { AgentAccount, FrontdeskBriefReply } from "../../../domain/api/frontdesk.ts";
import type { App } from "../../core/area.ts";
import { readBody, text } from "../../core/http/read.ts";
import { mergeWithStored, withBefore } from "../../core/records/changes.ts";
import type { Service } from "../../core/service.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { updateAnsweringSoon } from "../../phone/answering/scheduling.ts";
import { briefSchema, saveBrief, savedBrief } from "../brief/brief.ts";
import { briefTemplate } from "../brief/template.ts";
import { urgentHint } from "../calls/urgent.ts";
import { saveConfig, savedConfig } from "../scripts/stored.ts";
import { storedAgent, updateAgentSoon } from "./account.ts";
import { missingFor } from "./readiness.ts";
import { assertCanTalk, connectAgent, removeAgent } from "./setup.ts";

const login = z.object({ key: text(500).trim().min(1, "is missing") });

export function agentRoutes(app: App, service: Service): void {
  app.get("/frontdesk-account", (c) => c.json(accountReply(c.var.account)));

  app.put("/frontdesk-account", async (c) => {
    const { key } = await readBody(c, login);
    const { account } = c.var;
    await connectAgent(service, account, key);
    account.write(updateAnsweringSoon);
    // The account may have no credit. The reply contains the problem then.
    await assertCanTalk(service, account).catch((error) =>
      console.debug("[frontdesk] ElevenLabs:", error.message),
    );
    return c.json(accountReply(account));
  });

  app.delete("/frontdesk-account", async (c) => {
    const { account } = c.var;
    await removeAgent(service, account);
    account.write(updateAnsweringSoon);
    return c.json(accountReply(account));
  });

  app.get("/frontdesk-brief", (c) => c.json(briefReply(service, c.var.account)));

  app.put("/frontdesk-brief", async (c) => {
    const body = await readBody(c, withBefore(z.object({ brief: briefSchema })));
    const { account } = c.var;
    account.write((tx) => {
      const stored = savedBrief(tx) ?? briefTemplate(tx).brief;
      saveBrief(tx, mergeWithStored({ brief: stored }, body).brief);
      // Saving the brief switches the agent on.
      const config = savedConfig(tx);
      if (config && !config.enabled) saveConfig(tx, { ...config, enabled: true });
      updateAgentSoon(tx);
      updateAnsweringSoon(tx);
    });
    return c.json(briefReply(service, account));
  });
}

function accountReply(db: Db): AgentAccount {
  const agent = storedAgent(db);
  return { connected: agent !== undefined, problem: agent?.problem ?? null };
}

function briefReply(service: Service, db: Db): FrontdeskBriefReply {
  const missing = missingFor(db);
  const { hints, ...template } = briefTemplate(db);
  return {
    brief: savedBrief(db),
    template: { ...template, hints: { ...hints, urgent_action: urgentHint(service, db) } },
    readiness: { ready: missing.length === 0, missing },
  };
}
