/** A language model turns the user's words into settings, or writes a playbook in a conversation. */
import { z } from "zod";
import type { OrganizedConfig, SetupDraft, TranscriptTurn } from "../../../domain/api/frontdesk.ts";
import type { App } from "../../core/area.ts";
import { check, readBody, text } from "../../core/http/read.ts";
import { askModel } from "../../core/providers/language-model.ts";
import { refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { insert, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { writeWhenFree } from "../../core/store/wait-until-free.ts";
import { configOf, playbookBody, savePlaybook } from "./routes.ts";
import { scriptSchema } from "./stored.ts";

const FIELDS = `the JSON fields ${Object.keys(scriptSchema.shape).join(", ")}`;

const organizeBody = z.object({ raw_text: text(50_000).trim().min(1, "is missing") });
const chatBody = z.object({
  draft_id: text(100).nullish(),
  user_message: text(5_000).default(""),
  playbook_key: text(100).nullish(),
});
/** A playbook that isn't finished. It is checked when the user saves it. */
const unfinished = z.record(z.string(), z.unknown());
const answer = z.object({ reply: z.string(), playbook: unfinished.default({}) });

interface Row extends Omit<SetupDraft, "messages"> {
  messages: string;
  playbook: string | null;
}

export function draftRoutes(app: App, { env }: Service): void {
  // There is no quota, because the operator of the model pays for it.
  app.get("/ilvy-config/organize-quota", (c) => c.json({ remaining: null }));

  app.post("/ilvy-config/organize", async (c) => {
    const { raw_text } = await readBody(c, organizeBody);
    const script = await askModel(env, scriptSchema, [
      { role: "system", content: `Sort what a business says of itself into ${FIELDS}.` },
      { role: "user", content: raw_text },
    ]);
    const config = { ...configOf(c.var.account), ...script };
    return c.json({ config, cost_cents: 0, balance_cents: null } satisfies OrganizedConfig);
  });

  app.post("/ilvy-setup/chat", async (c) => {
    const { draft_id, user_message, playbook_key } = await readBody(c, chatBody);
    const { account } = c.var;
    const draft = draft_id ? draftRow(account, draft_id) : undefined;
    const before: TranscriptTurn[] = draft ? JSON.parse(draft.messages) : [];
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
      playbook_key: playbook_key ?? draft?.playbook_key ?? null,
      messages: JSON.stringify([...messages, { role: "agent", text: reply }]),
      playbook: JSON.stringify(playbook),
    };
    const id = await writeWhenFree(account, (tx) => {
      if (draft) update(tx, "playbook_drafts", draft.id, fields);
      return draft?.id ?? insert(tx, "playbook_drafts", fields);
    });
    return c.json({ draft: toSetupDraft(draftRow(account, id)) });
  });

  app.get("/ilvy-setup/drafts", (c) => {
    const rows = c.var.account.all<Row>("SELECT * FROM playbook_drafts ORDER BY updated_at DESC");
    return c.json({ drafts: rows.map(toSetupDraft) });
  });

  app.get("/ilvy-setup/drafts/:id", (c) =>
    c.json({ draft: toSetupDraft(draftRow(c.var.account, c.req.param("id"))) }),
  );

  app.post("/ilvy-setup/drafts/:id/commit", async (c) => {
    const changes = await readBody(c, unfinished);
    const playbook = c.var.account.write((tx) => {
      const { id, playbook_key: key, playbook } = draftRow(tx, c.req.param("id"));
      const draft = { ...JSON.parse(playbook ?? "{}"), ...(key && { key }), ...changes };
      const made = savePlaybook(tx, check(playbookBody, draft, "INVALID_BODY"));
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

const toSetupDraft = ({ id, playbook_key, messages, created_at, updated_at }: Row): SetupDraft => ({
  id,
  playbook_key,
  messages: JSON.parse(messages),
  created_at,
  updated_at,
});
