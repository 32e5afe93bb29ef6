/**
 * A new account begins with the stages of a trade. A backup that is merged into it brings its own, and among those of another
 * trade nobody would find their way: as long as nobody has changed them, and no deals but examples stand in them, they go.
 */
import type { PipelineRecord } from "../../domain/api/deals.ts";
import { TRADES } from "../../domain/trades.ts";
import { pipelines, stagesOf } from "../deals/stages.ts";
import { softDelete, type Tx, update } from "../ground/store/account.ts";
import { exampleDeals } from "../onboarding/example-data.ts";
import type { BackupContent } from "./backup-rows.ts";

/**
 * To be called before the backup is stored. What it answers is called afterwards, and brings them back where nothing came in
 * their place. Then the backup's deals, and the examples, are still to find theirs.
 */
export function giveWayTo(tx: Tx, { tables, rows }: BackupContent): () => void {
  const [own, ...others] = pipelines(tx);
  const stay = () => {};
  if (!own || others.length > 0 || !tables.includes("deal_stages")) return stay;
  const stages = stagesOf(tx, own.id);
  const names = JSON.stringify(stages.map(({ name }) => name));
  const isUnchanged = Object.values(TRADES).some((trade) => JSON.stringify(trade.stages) === names);
  const inUse = tx.get(
    "SELECT 1 FROM deals WHERE deleted_at IS NULL AND id NOT IN (SELECT value FROM json_each(?))",
    JSON.stringify(exampleDeals(tx)),
  );
  if (!isUnchanged || inUse) return stay;
  const first = rows()
    .filter(([table]) => table === "pipelines")
    .map(([, row]): Partial<PipelineRecord> => Object(JSON.parse(row)))
    .find(({ is_default }) => is_default);
  const name = first?.name;
  // Of the account itself, it brings the same stages.
  if (typeof name !== "string" || !name || first?.id === own.id) return stay;
  // The account's first one stays the first.
  update(tx, "pipelines", own.id, { name });
  for (const { id } of stages) softDelete(tx, "deal_stages", id);
  return () => {
    if (stagesOf(tx, own.id).length > 0) return;
    update(tx, "pipelines", own.id, { name: own.name });
    for (const { id } of stages) {
      tx.run("UPDATE deal_stages SET deleted_at = NULL WHERE id = ?", id);
    }
  };
}
