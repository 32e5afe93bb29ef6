import { useVirtualizer } from "@tanstack/react-virtual";
import { History, Phone, Plus, RefreshCw } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useNavigate } from "react-router";
import { SetupBar } from "../../dashboard/index.ts";
import { useStopOnLeaving } from "../../records/calls/player.ts";
import { ListPrimaryAction, ToolbarButton } from "../../records/list/buttons.tsx";
import { ListPage, ListPageHeader } from "../../records/list/page-frame.tsx";
import { EmptyState } from "../../records/page-states.tsx";
import { usePhoneStore } from "../../stores/phone.ts";
import { countOf } from "../../ui/counts.ts";
import { ListLoading } from "../../ui/loading.tsx";
import { StatusPill } from "../../ui/pill.tsx";
import { CallRow } from "./call-row.tsx";
import { KindChips } from "./kind-chips.tsx";
import { type CallKind, type Calls, kindFilter, PAGE, useCalls } from "./use-calls.ts";

export function PhonePage() {
  const [kind, setKind] = useState<CallKind>("all");
  const [isRefreshing, setRefreshing] = useState(false);
  const calls = useCalls(kindFilter(kind));
  const { totals } = calls;
  const all = useRef<number>(undefined);
  if (kind === "all" && totals) all.current = totals.total;
  const navigate = useNavigate();
  const openDialer = usePhoneStore((state) => state.openDialer);
  useStopOnLeaving();
  const unread = totals?.unread_voicemail_total ?? 0;

  async function refresh() {
    setRefreshing(true);
    await calls.refresh();
    setRefreshing(false);
  }
  return (
    <ListPage>
      <ListPageHeader
        title="Phone"
        count={totals ? `Last ${countOf(Math.min(PAGE, all.current ?? 0), "call")}` : ""}
        countLabel={(all.current ?? 0) > PAGE && ` of ${all.current?.toLocaleString()}`}
        actions={
          <>
            <ToolbarButton icon={RefreshCw} disabled={isRefreshing} onClick={refresh}>
              Refresh
            </ToolbarButton>
            <ToolbarButton icon={History} onClick={() => navigate("/phone/history")}>
              Full history
            </ToolbarButton>
            <ListPrimaryAction data-new-action icon={Plus} onClick={openDialer}>
              New call
            </ListPrimaryAction>
          </>
        }
        chips={
          <>
            <KindChips kind={kind} onKind={setKind} all={all.current} totals={totals} />
            {unread > 0 && <StatusPill tone="accent">{unread.toLocaleString()} new</StatusPill>}
          </>
        }
      />
      <SetupBar needs={["sms", "calls"]} />
      <Content calls={calls} kind={kind} />
    </ListPage>
  );
}

const EMPTY_TEXTS: Record<CallKind, [title: string, hint: string]> = {
  all: ["No calls yet.", "Click New call above to make your first call."],
  missed: ["No missed calls.", "Whoever you miss will stand here."],
  voicemail: ["No voicemails yet.", "What callers leave you will stand here."],
};

function Content({ calls, kind }: { calls: Calls; kind: CallKind }) {
  if (calls.loading) return <ListLoading />;
  if (calls.error && calls.calls.length === 0) {
    return (
      <EmptyState
        variant="plain"
        tone="error"
        title="Your calls could not be loaded"
        hint={calls.error}
        actionLabel="Try again"
        onAction={calls.reload}
      />
    );
  }
  if (calls.calls.length === 0) {
    const [title, hint] = EMPTY_TEXTS[kind];
    return <EmptyState variant="plain" icon={Phone} title={title} hint={hint} />;
  }
  // With a new `key`, the list of another kind starts at its top.
  return <CallList key={kind} calls={calls} />;
}

const ESTIMATED_HEIGHT = 57;
const OVERSCAN = 8;

function CallList({ calls }: { calls: Calls }) {
  const scroller = useRef<HTMLDivElement>(null);
  const rows = calls.calls;
  const virtual = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller.current,
    getItemKey: (index) => rows[index]?.id ?? index,
    estimateSize: () => ESTIMATED_HEIGHT,
    overscan: OVERSCAN,
  });
  const drawn = virtual.getVirtualItems();
  const isNearEnd = (drawn.at(-1)?.index ?? 0) >= rows.length - OVERSCAN;
  useEffect(() => {
    if (isNearEnd) calls.loadMore();
  }, [isNearEnd, rows.length]);
  return (
    <div
      ref={scroller}
      // The open phone covers the corner. The padding lets the user scroll the last rows above it.
      className="min-h-0 flex-1 overflow-y-auto px-(--content-inset) pt-1 pb-5 [.bg-quiet+&]:pt-4 max-xl:in-[body:has([data-phone])]:pb-100"
    >
      <ul
        aria-label="Calls"
        style={{ height: virtual.getTotalSize() + 2 }}
        className="relative max-w-[820px] overflow-hidden rounded-lg border border-line"
      >
        {drawn.map(({ key, index, start }) => {
          const call = rows[index];
          return (
            call && (
              <li
                key={key}
                ref={virtual.measureElement}
                data-index={index}
                aria-setsize={calls.totals?.total}
                aria-posinset={index + 1}
                style={{ transform: `translateY(${start}px)` }}
                className="absolute inset-x-0 top-0"
              >
                <CallRow call={call} onHeard={calls.markRead} onDelete={calls.remove} />
              </li>
            )
          );
        })}
      </ul>
    </div>
  );
}
