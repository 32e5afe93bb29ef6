/** The endpoints of backup, restore and reset. */
import { z } from "zod";
import type { App } from "../area.ts";
import { takeFiles } from "../files/backup.ts";
import { sweepFiles } from "../files/store.ts";
import { check, text } from "../http/read.ts";
import { proveUser } from "../identity/proof.ts";
import type { Service } from "../service.ts";
import { forgetCopies } from "../store/copies.ts";
import { backupStream } from "./backup.ts";
import { receiveBackup } from "./received-backup.ts";
import { restoreApart } from "./restore-apart.ts";
import { type RestoreWork, restore } from "./restore-work.ts";
import { keepSnapshot } from "./snapshot.ts";

const body = z.object({
  data: z.object({
    schema_version: z.literal(2),
    /** Their rows are received apart. */
    tables: z.record(z.string(), z.array(z.never())).optional(),
  }),
  mode: z.enum(["merge", "replace"]),
  password: text(1_000).optional(),
  code: text(100).optional(),
});

export function backupRoutes(app: App, service: Service): void {
  app.get("/backup/export", (c) =>
    c.body(backupStream(c.var.account), 200, { "content-type": "application/json" }),
  );

  app.post("/backup/restore", async (c) => {
    const { account, session } = c.var;
    const { request, file, rows, discard } = await receiveBackup(c.req.raw.body, account);
    try {
      const { data, mode, ...proof } = check(body, request, "INVALID_BODY");
      const held = Object.keys(data.tables ?? {});
      const store = async (mode: RestoreWork["mode"]) => {
        const work = { mode, held, file };
        return service.ownComputer ? restore(account, work) : restoreApart(account, work);
      };
      if (mode === "merge") {
        await takeFiles(account, rows());
        return c.json(await store("merge"));
      }

      await proveUser(service, session.userId, proof);
      if (data.tables) {
        await takeFiles(account, rows());
        await keepSnapshot(account);
        return c.json(await store("replace"));
      }
      const reply = await store("reset");
      forgetCopies(account.path);
      sweepFiles(account);
      return c.json(reply);
    } finally {
      discard();
    }
  });
}
