/** What else will happen when something is deleted, for the question that comes before. */
import { z } from "zod";
import { CONSEQUENTIAL, type ConsequencesReply } from "../../../domain/api/records.ts";
import type { Area } from "../area.ts";
import { idList, readBody, text } from "../http/read.ts";
import type { Account } from "../store/account.ts";
import { toldOfLoss } from "./naming.ts";

const asked = z.object({
  kind: z.enum(CONSEQUENTIAL),
  ids: idList,
  /** What takes its place. */
  next: text(100).optional(),
});

export const consequences: Area = {
  routes(app) {
    app.post("/consequences", async (c) => {
      const body = await readBody(c, asked);
      return c.json({
        consequences: consequencesOf(c.var.account, body),
      } satisfies ConsequencesReply);
    });
  },
};

const MOST_TOLD = 5;

function consequencesOf(account: Account, { kind, ids, next }: z.output<typeof asked>): string[] {
  const deleted = { table: kind, ids: JSON.stringify(ids) };
  const told = Object.values(account.tables).flatMap(
    (choice) => choice.told?.(account, deleted) ?? [],
  );
  // Of people and companies there may be thousands, which nothing calls by name.
  const lost = ids.length === 1 ? toldOfLoss(account, kind, ids[0] ?? "", next) : [];
  const all = [...told, ...lost];
  const more = all.length - MOST_TOLD;
  return more > 1 ? [...all.slice(0, MOST_TOLD), `So it is with ${more} others.`] : all;
}
