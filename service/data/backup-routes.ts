/** The endpoints of backup, restore and reset. */
import { z } from "zod";
import type { RestoreReply } from "../../domain/api/data.ts";
import { isZone } from "../../domain/zones.ts";
import type { App } from "../core/area.ts";
import { restoreFiles, STORED_FILES } from "../core/files/backup.ts";
import { sweepFiles } from "../core/files/store.ts";
import { check, text } from "../core/http/read.ts";
import { assertProven, proveUser } from "../core/identity/proof.ts";
import type { Service } from "../core/service.ts";
import { pageNames, restorePageNames } from "../core/settings/page-names.ts";
import { ensureSlug } from "../core/settings/profile.ts";
import { deleteCopies } from "../core/store/copies.ts";
import { time } from "../core/store/values.ts";
import { backupStream, backupTables } from "./backup.ts";
import { backupSettings } from "./backup-settings.ts";
import { receiveBackup } from "./received-backup.ts";
import { resetRecords } from "./reset.ts";
import { mergeBackup, replaceWithBackup } from "./restore.ts";
import { writeWithSnapshot } from "./snapshot.ts";

const NOTHING: RestoreReply = { imported: 0, skipped: 0, failed: 0, errors: [], kept_tables: [] };

const restore = z.object({
  data: z.object({
    schema_version: z.literal(2),
    created_at: time.optional(),
    timezone: text(100).refine(isZone, "is no time zone").optional(),
    page_names: pageNames.optional(),
    settings: backupSettings.optional(),
    /** Always empty here: `receiveBackup` has taken out the rows. */
    tables: z.record(z.string(), z.array(z.never())).optional(),
  }),
  mode: z.enum(["merge", "replace"]),
  /** Older desktops send password and code instead. */
  proof: text(1_000).optional(),
  password: text(1_000).optional(),
  code: text(100).optional(),
});

export function backupRoutes(app: App, service: Service): void {
  app.get("/backup/export", (c) => {
    const { account } = c.var;
    // Opens the file before the reply begins. Afterwards, the reply couldn't report a damaged file any more.
    account.connection;
    return c.body(backupStream(service, account), 200, { "content-type": "application/json" });
  });

  app.post("/backup/restore", async (c) => {
    const { account, session } = c.var;
    const { request, rows, discard } = await receiveBackup(c.req.raw.body, account);
    try {
      const { data, mode, proof, ...typed } = check(restore, request, "INVALID_BODY");
      const tables = backupTables(account);
      const backup = {
        madeAt: data.created_at,
        timezone: data.timezone,
        settings: data.settings,
        tables: Object.keys(data.tables ?? {}).filter((table) => table !== STORED_FILES),
        rows,
      };
      if (mode === "replace" && proof) await assertProven(service, session, proof);
      else if (mode === "replace") await proveUser(service, session.userId, typed);
      if (mode === "merge" || data.tables) {
        const reply = await restoreFiles(account, rows([STORED_FILES]), () =>
          mode === "merge"
            ? account.write((tx) => mergeBackup(tx, tables, backup))
            : writeWithSnapshot(account, (tx) => replaceWithBackup(tx, tables, backup)),
        );
        // Meeting types and forms of the backup need a public address.
        restorePageNames(service, account.id, data.page_names ?? []);
        ensureSlug(service, account.id);
        return c.json(reply);
      }
      account.write((tx) => resetRecords(tx));
      deleteCopies(account.path);
      await sweepFiles(account);
      return c.json(NOTHING);
    } finally {
      discard();
    }
  });
}
