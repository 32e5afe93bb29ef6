import { MessageCircle } from "lucide-react";
import { useDeferredValue, useEffect, useRef, useState } from "react";
import { useLocation, useNavigate } from "react-router";
import type { SmsThread } from "../../bridge/contract/texts.ts";
import { apiClient } from "../api/client.ts";
import { lastOfSession } from "../api/this-session.ts";
import { SetupBar } from "../dashboard/index.ts";
import { ListPage } from "../records/list/page-frame.tsx";
import { CarrierStrip } from "../records/messages/carrier-strip.tsx";
import { ThreadColumn } from "../records/messages/threads/column.tsx";
import { EmptyState } from "../records/page-states.tsx";
import { useAppStore } from "../stores/app.ts";
import { readDraft } from "../stores/drafts.ts";
import { PrimaryButton } from "../ui/button.tsx";
import { countOf } from "../ui/counts.ts";
import { useLoad } from "../ui/use-load.ts";
import { useMedia } from "../ui/use-media.ts";
import { usePoll } from "../ui/use-poll.ts";
import { BulkSmsWizard } from "./bulk/wizard.tsx";
import { ComposeSmsDialog } from "./compose/dialog.tsx";
import { ConversationPane } from "./conversation/pane.tsx";
import { draftName } from "./conversation/use-text-draft.ts";
import { TextsHeader } from "./list/header.tsx";
import { ScheduledList } from "./list/scheduled.tsx";
import { ThreadTabs } from "./list/tab-strip.tsx";
import { type ThreadTab, threadsIn } from "./list/tabs.ts";
import { ThreadList } from "./list/threads.tsx";
import { ContactSideCard } from "./side-card.tsx";

const POLL_MS = 30_000;

const last = lastOfSession<SmsThread[]>();

type Dialog = "compose" | "bulk";

export function TextsPage() {
  const threads = useLoad(() => apiClient.sms.threads(), [], { last });
  const scheduled = useLoad(() => apiClient.sms.listScheduled(), []);
  const [tab, setTab] = useState<ThreadTab>("conversations");
  const [search, setSearch] = useState("");
  const [version, setVersion] = useState(0);
  const [dialog, setDialog] = useState<Dialog | null>(null);
  const [chosen, setChosen] = useState<string | null>(null);
  /** The conversation that opened by itself because the user has changed the tab. */
  const [openedByTab, setOpenedByTab] = useState<string | null>(null);
  const refreshBadges = useAppStore((state) => state.refreshBadges);
  const all = threads.state === "loaded" ? threads.value : [];
  const pending = scheduled.state === "loaded" ? scheduled.value : [];
  const shown = threadsIn(all, tab, useDeferredValue(search));
  const { selected, isRequested, select } = useSelectedThread(all, () =>
    setTab((now) => (now === "scheduled" ? "all" : now)),
  );

  function reload() {
    threads.reload();
    setVersion((now) => now + 1);
  }
  function reloadAll() {
    reload();
    scheduled.reload();
    refreshBadges();
  }
  usePoll(() => {
    // Reloads once more as soon as new messages are stored.
    apiClient.sms.pollInbound().then(reload);
    reloadAll();
  }, POLL_MS);

  function changeTab(next: ThreadTab) {
    setTab(next);
    if (next === "scheduled") return;
    const inTab = threadsIn(all, next, search);
    const staysOpen = !selected || inTab.includes(selected) || readDraft(draftName(selected));
    if (staysOpen) return;
    const first = inTab[0]?.thread_key ?? null;
    setOpenedByTab(first);
    select(first);
  }

  const dialogs = (
    <>
      {dialog === "compose" && (
        <ComposeSmsDialog open onClose={() => setDialog(null)} onSent={reloadAll} />
      )}
      {dialog === "bulk" && (
        <BulkSmsWizard open onClose={() => setDialog(null)} onSent={reloadAll} />
      )}
    </>
  );
  const header = (
    <TextsHeader
      unread={all.reduce((sum, { unread_count }) => sum + unread_count, 0)}
      onRefresh={async () => {
        await apiClient.sms.pollInbound();
        reloadAll();
      }}
      onBulk={() => setDialog("bulk")}
      onCompose={() => setDialog("compose")}
    />
  );
  if (threads.state === "loaded" && all.length === 0 && pending.length === 0) {
    return (
      <ListPage>
        <SetupBar needs={["sms"]} />
        <div className="px-(--content-inset) pt-5">{header}</div>
        <EmptyState
          variant="plain"
          icon={MessageCircle}
          title="No conversations yet."
          hint="Compose your first message to start a conversation. It goes out through your own Twilio account."
          action={
            <PrimaryButton type="button" onClick={() => setDialog("compose")}>
              Compose
            </PrimaryButton>
          }
        />
        {dialogs}
      </ListPage>
    );
  }

  return (
    <ListPage>
      <SetupBar needs={["sms"]} />
      <CarrierStrip />
      <div className="flex min-h-0 flex-1">
        <ThreadColumn
          isLeft={selected !== null && tab !== "scheduled"}
          head={
            <>
              {header}
              <ThreadTabs
                threads={all}
                scheduled={pending.length}
                tab={tab}
                onTab={changeTab}
                search={search}
                onSearch={setSearch}
              />
            </>
          }
        >
          {tab === "scheduled" ? (
            <ScheduledList texts={pending} threads={all} onChanged={reloadAll} />
          ) : (
            <ThreadList
              threads={shown}
              state={threads}
              tab={tab}
              search={search}
              selected={selected}
              onSelect={(key) => {
                setChosen(key);
                setOpenedByTab(null);
                select(key);
              }}
            />
          )}
        </ThreadColumn>
        {tab === "scheduled" && <ScheduledHint count={pending.length} />}
        {tab !== "scheduled" && !selected && (
          <p className="flex flex-1 items-center justify-center text-muted max-md:hidden">
            {threads.state === "loaded" ? "Pick a conversation on the left." : ""}
          </p>
        )}
        {tab !== "scheduled" && selected && (
          <>
            <ConversationPane
              key={selected.thread_key}
              thread={selected}
              version={version}
              isOpened={isRequested && selected.thread_key !== openedByTab}
              // If the number becomes a contact, the conversation gets a new key.
              isChosen={[selected.thread_key, `p:${selected.phone}`].includes(chosen ?? "")}
              onBack={() => select(null)}
              onRead={() => {
                threads.reload();
                refreshBadges();
              }}
              onSent={reloadAll}
              onDeleted={() => {
                select(null);
                reloadAll();
              }}
            />
            {selected.contact_id && (
              <ContactSideCard key={selected.contact_id} contactId={selected.contact_id} />
            )}
          </>
        )}
      </div>
      {dialogs}
    </ListPage>
  );
}

const ScheduledHint = ({ count }: { count: number }) => (
  <div className="flex flex-1 flex-col items-center justify-center gap-1 px-6 text-center max-md:hidden">
    <p className="text-lead">
      {count === 0 ? "No scheduled messages." : countOf(count, "pending message")}
    </p>
    <p className="max-w-90 text-second">
      Pick a contact and a future send-time in New Message to schedule one. Cancel from the list on
      the left.
    </p>
  </div>
);

const NONE = "none";

/**
 * Reads from the address which conversation is open, so that notifications and links can open one. It may still have to
 * load. Without one in the address, the newest conversation is open if there is room for it next to the list.
 */
function useSelectedThread(threads: readonly SmsThread[], onLink: () => void) {
  const location = useLocation();
  const navigate = useNavigate();
  const hasRoom = useMedia("(width >= 48rem)");
  const key = new URLSearchParams(location.search).get("thread");
  // Stays the same while the page is open. Otherwise a message in another conversation would replace the open one.
  const newestKey = useRef<string | undefined>(undefined);
  newestKey.current ??= (threadsIn(threads, "conversations", "")[0] ?? threads[0])?.thread_key;
  const find = (wantedKey: string | null | undefined) =>
    threads.find(({ thread_key }) => thread_key === wantedKey) ??
    // This key contains a number that has become a contact since.
    threads.find(({ phone }) => `p:${phone}` === wantedKey) ??
    null;

  const latestOnLink = useRef(onLink);
  latestOnLink.current = onLink;
  useEffect(() => {
    if (new URLSearchParams(location.search).has("thread")) latestOnLink.current();
  }, [location]);
  const requested = find(key);
  return {
    selected: requested ?? (key === NONE || !hasRoom ? null : find(newestKey.current)),
    isRequested: requested !== null,
    select: (to: string | null) =>
      navigate(`?thread=${encodeURIComponent(to ?? NONE)}`, { replace: true }),
  };
}
