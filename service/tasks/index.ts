/** The endpoints of tasks, events, meetings and their series, and of notes. */
import { z } from "zod";
import type { TaskReply, TasksReply } from "../../domain/api/tasks.ts";
import { updateTaskUnlessForeign } from "../calendar/outside/foreign-meetings.ts";
import { untoldGuest } from "../calendar/untold-guests.ts";
import type { Area } from "../core/area.ts";
import { idList, readBody, readQuery, text } from "../core/http/read.ts";
import { assertNoConflict } from "../core/records/changes.ts";
import { time } from "../core/records/request-schemas.ts";
import { accountZone } from "../core/settings/zone.ts";
import { insert } from "../core/store/account.ts";
import { materialize } from "./dates.ts";
import { deleteTasks } from "./deletion.ts";
import { newTask, taskPatch } from "./fields.ts";
import { listTasks, taskQuery } from "./list.ts";
import { noteRoutes } from "./notes.ts";
import { loadTask } from "./rows.ts";
import { taskMigrations, taskTables } from "./schema.ts";
import { createTask } from "./tasks.ts";

const bulkDeletion = z.object({ ids: idList, request_id: text(100).optional() });

export const tasks: Area = {
  migrations: taskMigrations,
  tables: taskTables,
  seed(account) {
    // Tells desktops that series have rules.
    account.write((tx) => insert(tx, "settings", { key: "series_model", value: "2" }));
  },
  routes(app) {
    app.get("/tasks", async (c) => {
      const tasks = await listTasks(c.var.account, readQuery(c, taskQuery));
      return c.json({ tasks, timezone: accountZone(c.var.account) } satisfies TasksReply);
    });

    app.post("/tasks", async (c) => {
      const fields = await readBody(c, newTask);
      const { account } = c.var;
      const { id } = account.write((tx) => createTask(tx, fields));
      return c.json({ task: loadTask(account, id) } satisfies TaskReply, 201);
    });

    app.delete("/tasks", async (c) => {
      const { ids, request_id } = await readBody(c, bulkDeletion);
      return c.json(await deleteTasks(c.var.account, ids, request_id));
    });

    app.patch("/tasks/:id", async (c) => {
      const { scope } = readQuery(c, z.object({ scope: z.literal("future").optional() }));
      const { before, ...patch } = await readBody(c, taskPatch);
      const { account } = c.var;
      const { id, untold_guest } = account.write((tx) => {
        const task = loadTask(tx, c.req.param("id"));
        assertNoConflict(task, patch, before);
        const { id } = updateTaskUnlessForeign(tx, task.id, patch, scope);
        return { id, untold_guest: untoldGuest(tx, id, task.due_at, tx.now) };
      });
      return c.json({ task: { ...loadTask(account, id), untold_guest } } satisfies TaskReply);
    });

    // DELETE /tasks/:id is in `calendar/outside`, because it may delete events in outside calendars, too.

    app.post("/tasks/:root/materialize", async (c) => {
      const { due_at } = await readBody(c, z.object({ due_at: time }));
      const { account } = c.var;
      const { id } = account.write((tx) => materialize(tx, c.req.param("root"), due_at));
      return c.json({ task: loadTask(account, id) } satisfies TaskReply);
    });

    noteRoutes(app);
  },
};
