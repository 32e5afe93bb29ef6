import { useState } from "react";
import { toast } from "sonner";
import { DELETED_KINDS, type DeletedKind, type RestoreReply } from "../../../domain/api/records.ts";
import { recentlyDeleted } from "../../api/recently-deleted.ts";
import { useAppStore } from "../../stores/app.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { SegmentedControl } from "../../ui/choice.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { PageHeader } from "../../ui/page.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { DeletedGroup } from "./deleted-group.tsx";
import {
  deletedTotal,
  groupByDeleteStamp,
  RECENTLY_DELETED_PAGE_SIZE as PAGE_SIZE,
  pageOffsetAfterRestore,
} from "./deleted-rows.ts";

const RECENTLY_DELETED_KINDS = Object.entries(DELETED_KINDS).map(([value, label]) => ({
  value: value as DeletedKind,
  label,
}));

interface Page {
  kind: DeletedKind;
  offset: number;
}

export function RecentlyDeletedSettings() {
  const [page, setPage] = useState<Page>({ kind: "contacts", offset: 0 });
  const { kind, offset } = page;
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set());
  const [busy, setBusy] = useState(false);
  const list = useLoad(
    () => recentlyDeleted.list(kind, { limit: PAGE_SIZE, offset }),
    // A new object loads the same page again.
    [page],
  );
  const rows = list.state === "loaded" ? list.value.items : [];
  const total = list.state === "loaded" ? deletedTotal(list.value, offset) : 0;

  /** Also clears the selection, because the selected rows are no longer shown. */
  function show(next: Page) {
    setSelected(new Set());
    setPage(next);
  }

  async function restore(work: () => Promise<RestoreReply>) {
    setBusy(true);
    try {
      const { restored } = await work();
      toast.success(`Restored ${restored.toLocaleString()}.`);
      void useAppStore.getState().refreshBadges();
      show({ kind, offset: pageOffsetAfterRestore(offset, total, restored) });
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not restore"));
    }
    setBusy(false);
  }
  const restoreRecords = (ids: string[]) => restore(() => recentlyDeleted.restore(kind, ids));
  const restoreDelete = (stamp: string) =>
    restore(() => recentlyDeleted.restoreDelete(kind, stamp));

  return (
    <>
      <PageHeader
        title="Recently deleted"
        sub="Deleted contacts, companies and deals are kept for 30 days, then removed for good. Restoring one brings back its tags, addresses and custom fields too."
      />
      <div className="mt-5 mb-3 flex flex-wrap items-center justify-between gap-3">
        <SegmentedControl
          aria-label="What was deleted"
          options={RECENTLY_DELETED_KINDS}
          value={kind}
          onChange={(value) => show({ kind: value, offset: 0 })}
        />
        <SecondaryButton
          disabled={busy || selected.size === 0}
          onClick={() => restoreRecords([...selected])}
        >
          Restore{selected.size > 0 && ` ${selected.size}`}
        </SecondaryButton>
      </div>
      {list.state === "loading" && <p className="text-muted">Loading…</p>}
      {list.state === "failed" && (
        <FailureLine onRetry={() => show(page)}>
          Could not load what was deleted: {list.error}
        </FailureLine>
      )}
      {list.state === "loaded" && rows.length === 0 && (
        <Card className="px-6 py-10 text-center text-second">Nothing deleted here.</Card>
      )}
      {rows.length > 0 && (
        <Card className="divide-y divide-line overflow-hidden">
          {groupByDeleteStamp(rows).map((group) => (
            <DeletedGroup
              key={group[0]?.id}
              rows={group}
              showsDetail={kind !== "deals"}
              selected={selected}
              busy={busy}
              onSelect={setSelected}
              onRestore={(id) => restoreRecords([id])}
              onRestoreAll={restoreDelete}
            />
          ))}
        </Card>
      )}
      {list.state !== "failed" && (total > PAGE_SIZE || offset > 0) && (
        <Pager
          offset={offset}
          shown={rows.length}
          total={total}
          disabled={busy || list.state === "loading"}
          onMove={(to) => show({ kind, offset: to })}
        />
      )}
    </>
  );
}

interface PagerProps {
  offset: number;
  shown: number;
  total: number;
  disabled: boolean;
  onMove: (offset: number) => void;
}

function Pager({ offset, shown, total, disabled, onMove }: PagerProps) {
  const first = shown > 0 ? offset + 1 : 0;
  const last = offset + shown;
  return (
    <div className="mt-3 flex items-center justify-end gap-2">
      <span className="mr-2 text-muted">
        {first.toLocaleString()}–{last.toLocaleString()} of {total.toLocaleString()}
      </span>
      <SecondaryButton
        size="sm"
        disabled={disabled || offset === 0}
        onClick={() => onMove(Math.max(offset - PAGE_SIZE, 0))}
      >
        Newer
      </SecondaryButton>
      <SecondaryButton
        size="sm"
        disabled={disabled || last >= total}
        onClick={() => onMove(offset + PAGE_SIZE)}
      >
        Older
      </SecondaryButton>
    </div>
  );
}
