/** What a language model makes of the user's words: a configuration, or a playbook that is talked over. */
import { z } from "zod";
import type { OrganizedConfig, SetupDraft, TranscriptTurn } from "../../../domain/api/frontdesk.ts";
import type { App } from "../../ground/area.ts";
import { check, readBody, text } from "../../ground/http/read.ts";
import { askModel } from "../../ground/providers/language-model.ts";
import { refuse } from "../../ground/refusal.ts";
import type { Service } from "../../ground/service.ts";
import { insert, update } from "../../ground/store/account.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { writeUnlocked } from "../../ground/store/unlocked.ts";
import { configOf, playbookBody, savePlaybook } from "./routes.ts";
import { scriptSchema } from "./stored.ts";

const FIELDS = `the JSON fields ${Object.keys(scriptSchema.shape).join(", ")}`;

const raw = z.object({ raw_text: text(50_000).trim().min(1, "is missing") });
const said = z.object({
  draft_id: text(100).nullish(),
  user_message: text(5_000).default(""),
  playbook_key: text(100).nullish(),
});
/** Checked when it is saved. */
const unfinished = z.record(z.string(), z.unknown());
const answer = z.object({ reply: z.string(), playbook: unfinished.default({}) });

interface Row extends Omit<SetupDraft, "messages"> {
  messages: string;
  playbook: string | null;
}

export function draftRoutes(app: App, { env }: Service): void {
  // Whoever runs the model pays for it.
  app.get("/ilvy-config/organize-quota", (c) => c.json({ remaining: null }));

  app.post("/ilvy-config/organize", async (c) => {
    const { raw_text } = await readBody(c, raw);
    const script = await askModel(env, scriptSchema, [
      { role: "system", content: `Sort what a business says of itself into ${FIELDS}.` },
      { role: "user", content: raw_text },
    ]);
    const config = { ...configOf(c.var.account), ...script };
    return c.json({ config, cost_cents: 0, balance_cents: null } satisfies OrganizedConfig);
  });

  app.post("/ilvy-setup/chat", async (c) => {
    const { draft_id, user_message, playbook_key } = await readBody(c, said);
    const { account } = c.var;
    const known = draft_id ? draftRow(account, draft_id) : undefined;
    const before: TranscriptTurn[] = known ? JSON.parse(known.messages) : [];
    const messages = [...before, { role: "user", text: user_message }];
    const { reply, playbook } = await askModel(env, answer, [
      {
        role: "system",
        content: `Help the user to write a script for phone calls, one question at a time. Answer JSON: reply, your words to them, and playbook, what is settled, with key, name, purpose, call_goal and config, which has ${FIELDS}.`,
      },
      ...messages.map(({ role, text: content }) => ({
        role: role === "user" ? ("user" as const) : ("assistant" as const),
        content,
      })),
    ]);
    const fields = {
      playbook_key: playbook_key ?? known?.playbook_key ?? null,
      messages: JSON.stringify([...messages, { role: "agent", text: reply }]),
      playbook: JSON.stringify(playbook),
    };
    const id = await writeUnlocked(account, (tx) => {
      if (known) update(tx, "playbook_drafts", known.id, fields);
      return known?.id ?? insert(tx, "playbook_drafts", fields);
    });
    return c.json({ draft: shown(draftRow(account, id)) });
  });

  app.get("/ilvy-setup/drafts", (c) => {
    const rows = c.var.account.all<Row>("SELECT * FROM playbook_drafts ORDER BY updated_at DESC");
    return c.json({ drafts: rows.map(shown) });
  });

  app.get("/ilvy-setup/drafts/:id", (c) =>
    c.json({ draft: shown(draftRow(c.var.account, c.req.param("id"))) }),
  );

  app.post("/ilvy-setup/drafts/:id/commit", async (c) => {
    const changes = await readBody(c, unfinished);
    const playbook = c.var.account.write((tx) => {
      const { id, playbook_key: key, playbook } = draftRow(tx, c.req.param("id"));
      const whole = { ...JSON.parse(playbook ?? "{}"), ...(key && { key }), ...changes };
      const made = savePlaybook(tx, check(playbookBody, whole, "INVALID_BODY"));
      tx.run("DELETE FROM playbook_drafts WHERE id = ?", id);
      return made;
    });
    return c.json({ playbook });
  });

  app.delete("/ilvy-setup/drafts/:id", (c) => {
    c.var.account.write((tx) =>
      tx.run("DELETE FROM playbook_drafts WHERE id = ?", c.req.param("id")),
    );
    return c.json({ ok: true });
  });
}

function draftRow(db: Db, id: string): Row {
  const row = db.get<Row>("SELECT * FROM playbook_drafts WHERE id = ?", id);
  if (!row) throw refuse("NOT_FOUND", "This draft is no longer there.");
  return row;
}

const shown = ({ id, playbook_key, messages, created_at, updated_at }: Row): SetupDraft => ({
  id,
  playbook_key,
  messages: JSON.parse(messages),
  created_at,
  updated_at,
});
