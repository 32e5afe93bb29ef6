/** The endpoints of the agent's settings, and of playbooks: scripts for outgoing calls. */
import type { z } from "zod";
import type { IlvyConfig, IlvyPlaybook } from "../../../domain/api/frontdesk.ts";
import type { App } from "../../core/area.ts";
import { readBody, text, unused } from "../../core/http/read.ts";
import { mergeWithStored, withBefore } from "../../core/records/changes.ts";
import { refuse } from "../../core/refusal.ts";
import { insert, softDelete, type Tx, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { updateAnsweringSoon } from "../../phone/answering/scheduling.ts";
import { numbersOf } from "../../phone/numbers.ts";
import { storedAgent, updateAgentSoon } from "../agent/account.ts";
import { isOn } from "../agent/readiness.ts";
import {
  configSchema,
  playbookSchema,
  playbooksOf,
  type StoredPlaybook,
  saveConfig,
  savedConfig,
} from "./stored.ts";

export const playbookBody = playbookSchema.extend({
  key: text(100).regex(/^[\w-]+$/, "takes letters, digits, - and _"),
  elevenlabs_agent_id: unused,
});

export function scriptRoutes(app: App): void {
  app.get("/ilvy-config", (c) => c.json({ config: configOf(c.var.account) }));

  app.put("/ilvy-config", async (c) => {
    const config = await readBody(c, configSchema.extend({ inbound_enabled: unused }));
    const { account } = c.var;
    account.write((tx) => {
      saveConfig(tx, config);
      updateAgentSoon(tx);
      updateAnsweringSoon(tx);
    });
    return c.json({ config: configOf(account) });
  });

  app.get("/playbooks", (c) => {
    const { account } = c.var;
    return c.json({ playbooks: playbooksOf(account).map((row) => toPlaybook(account, row)) });
  });

  app.get("/playbooks/:key", (c) =>
    c.json({ playbook: playbookByKey(c.var.account, c.req.param("key")) }),
  );

  app.post("/playbooks", async (c) => {
    const wanted = await readBody(c, playbookBody);
    const made = c.var.account.write((tx) => {
      if (playbooksOf(tx).some(({ key }) => key === wanted.key)) {
        throw refuse("CONFLICT", `There is a playbook “${wanted.key}” already.`);
      }
      return savePlaybook(tx, wanted);
    });
    return c.json({ playbook: made }, 201);
  });

  app.put("/playbooks", async (c) => {
    const wanted = await readBody(c, withBefore(playbookBody));
    return c.json({ playbook: c.var.account.write((tx) => savePlaybook(tx, wanted)) });
  });

  app.delete("/playbooks/:key", (c) => {
    c.var.account.write((tx) => {
      softDelete(tx, "playbooks", c.req.param("key"), "key");
      updateAgentSoon(tx);
    });
    return c.json({ ok: true });
  });
}

export function configOf(db: Db): IlvyConfig {
  const saved = savedConfig(db);
  const answers = numbersOf(db).some((number) => number.ilvy_answers_inbound);
  return {
    ...(saved ?? { ...configSchema.parse({}), enabled: isOn(db) }),
    inbound_enabled: answers ? 1 : 0,
  };
}

export function savePlaybook(
  tx: Tx,
  { key, before, ...rest }: z.output<typeof playbookBody> & { before?: object },
): IlvyPlaybook {
  const existing = playbooksOf(tx).find((playbook) => playbook.key === key);
  const next = existing ? mergeWithStored(existing.content, { ...rest, before }) : rest;
  const content = JSON.stringify(next);
  if (existing) update(tx, "playbooks", existing.id, { content });
  else insert(tx, "playbooks", { key, content });
  updateAgentSoon(tx);
  return playbookByKey(tx, key);
}

function playbookByKey(db: Db, key: string): IlvyPlaybook {
  const found = playbooksOf(db).find((playbook) => playbook.key === key);
  if (!found) throw refuse("NOT_FOUND", "This playbook is no longer there.");
  return toPlaybook(db, found);
}

const toPlaybook = (db: Db, { content, ...row }: StoredPlaybook): IlvyPlaybook => ({
  id: row.id,
  user_id: row.user_id,
  key: row.key,
  ...content,
  purpose: content.purpose ?? "",
  call_goal: content.call_goal ?? "",
  elevenlabs_agent_id: storedAgent(db)?.agent_id ?? null,
  created_at: row.created_at,
  updated_at: row.updated_at,
});
