/** Serves the user's profile, the layouts, the colours, and the choice of notifications. */
import { z } from "zod";
import type { UserReply } from "../../../domain/api/identity.ts";
import type { Appearance, LayoutReply, NotificationPrefs } from "../../../domain/api/settings.ts";
import type { App, Area } from "../area.ts";
import { readBody, text } from "../http/read.ts";
import { withBefore } from "../records/changes.ts";
import type { Db } from "../store/sqlite.ts";
import { createProfile, profilePatch, updateUser, userOf } from "./profile.ts";
import { settingMigrations, settingTables } from "./schema.ts";
import { deleteSetting, readSetting, writeSetting } from "./stored.ts";

const key = text(100);
const cells = z.number().int().min(0).max(1_000);
const dashboardLayout = z
  .array(z.object({ key, x: cells, y: cells, w: cells, h: cells }))
  .max(200, "holds more than 200 cards");
const navLayout = z.object({ main: z.array(key).max(200), more: z.array(key).max(200) });
const appearance = z.object({ theme: key.optional(), accent: key.optional() });
const kinds = z.array(key).max(100);

export const settings: Area = {
  migrations: settingMigrations,
  tables: settingTables,
  seed: (account) => account.write(createProfile),
  routes(app, service) {
    app.get("/me", (c) => c.json({ user: userOf(service, c.var.account.id) } satisfies UserReply));
    app.patch("/me", async (c) => {
      const patch = await readBody(c, withBefore(profilePatch));
      return c.json({ user: updateUser(service, c.var.account.id, patch) } satisfies UserReply);
    });

    serveLayout(app, "/dashboard-layout", "dashboard_layout", dashboardLayout);
    serveLayout(app, "/nav-layout", "nav_layout", navLayout);

    app.get("/appearance", (c) => c.json({ appearance: appearanceOf(c.var.account) }));
    app.put("/appearance", async (c) => {
      const changes = await readBody(c, appearance);
      c.var.account.write((tx) =>
        writeSetting(tx, "appearance", { ...appearanceOf(tx), ...changes }),
      );
      return c.json({ appearance: appearanceOf(c.var.account) });
    });

    app.get("/push-devices/prefs", (c) => {
      const off = readSetting(c.var.account, "notifications_off", kinds) ?? [];
      return c.json({ off } satisfies NotificationPrefs);
    });
    app.put("/push-devices/prefs", async (c) => {
      const { off } = await readBody(c, z.object({ off: kinds }));
      c.var.account.write((tx) => writeSetting(tx, "notifications_off", off));
      return c.json({ off } satisfies NotificationPrefs);
    });
  },
};

function appearanceOf(db: Db): Appearance {
  return { theme: "", accent: "", ...readSetting(db, "appearance", appearance) };
}

/** Adds routes that read a layout, replace it, and reset it to the default. */
function serveLayout(app: App, path: string, name: string, schema: z.ZodType<object>): void {
  app.get(path, (c) => {
    const layout = readSetting(c.var.account, name, schema);
    return c.json({ layout } satisfies LayoutReply<object>);
  });
  app.put(path, async (c) => {
    const { layout } = await readBody(c, z.object({ layout: schema }));
    c.var.account.write((tx) => writeSetting(tx, name, layout));
    return c.json({ layout } satisfies LayoutReply<object>);
  });
  app.delete(path, (c) => {
    c.var.account.write((tx) => deleteSetting(tx, name));
    return c.json({ layout: null } satisfies LayoutReply<object>);
  });
}
