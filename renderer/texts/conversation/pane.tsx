/** One conversation: what was said, and the place to answer. Another conversation is another pane. */
import { useEffect, useRef, useState } from "react";
import { toast } from "sonner";
import type { SmsMessage, SmsThread } from "../../../bridge/contract/texts.ts";
import { apiClient } from "../../api/client.ts";
import { writeDraft } from "../../stores/drafts.ts";
import { confirm } from "../../ui/confirm.ts";
import { countOf } from "../../ui/counts.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { useLoad } from "../../ui/use-load.ts";
import { usePoll } from "../../ui/use-poll.ts";
import { useSeenValue } from "../../ui/use-seen-value.ts";
import { threadName } from "../name.ts";
import { sendLate } from "../send-late.ts";
import { Composer, draftName } from "./composer.tsx";
import { ConversationHeader } from "./header.tsx";
import { Messages } from "./messages.tsx";

/** More would take long to draw, and hardly anybody reads so far back. */
const AT_ONCE = 200;
/** Whoever has just sent something watches for it to leave. */
const ON_ITS_WAY = ["queued", "sending"];
const SOON_MS = 4_000;

interface ConversationPaneProps {
  thread: SmsThread;
  /** Changes whenever new texts may have come. */
  version: unknown;
  /** It was opened by somebody. What opens by itself is read once they do something in it. */
  isOpened: boolean;
  /** Whoever opened it from the list is about to answer. */
  isChosen: boolean;
  /** To the list, where it isn't beside it. */
  onBack: () => void;
  onRead: () => void;
  onSent: () => void;
  onDeleted: () => void;
}

export function ConversationPane(props: ConversationPaneProps) {
  const { thread, version, onBack, onRead, onDeleted } = props;
  const { thread_key: key, last_arrival } = thread;
  const [most, setMost] = useState(AT_ONCE);
  const load = useLoad(
    async () => {
      // One more tells whether there are any before them.
      const latest = await apiClient.sms.list({ threadKey: key, limit: most + 1 });
      return { texts: latest.slice(0, most).reverse(), hasEarlier: latest.length > most };
    },
    [version, last_arrival, most],
    { keep: true },
  );
  const texts = load.state === "loaded" ? load.value.texts : [];
  const isShown = load.state === "loaded" && !load.refreshing;
  const isUnderWay = texts.some(({ status }) => ON_ITS_WAY.includes(status ?? ""));
  usePoll(() => isUnderWay && load.reload(), SOON_MS);
  const [isTouched, setTouched] = useState(false);
  const isUnread = thread.unread_count > 0 && (props.isOpened || isTouched);
  const isSeen = useSeenValue(last_arrival, isUnread) === last_arrival;
  const latestOnRead = useRef(onRead);
  latestOnRead.current = onRead;
  useEffect(() => {
    if (!isShown || !isUnread || !isSeen) return;
    // What could not be marked now is marked with the next texts.
    apiClient.sms.markRead(key, last_arrival).then(
      () => latestOnRead.current(),
      () => {},
    );
  }, [isShown, isUnread, isSeen, key, last_arrival]);

  async function remove() {
    const planned = texts.filter(({ status }) => status === "scheduled");
    const cancelled = countOf(planned.length, "planned text is", "planned texts are");
    const sure = await confirm({
      title: "Delete this conversation?",
      body: `All messages with ${threadName(thread)} will be hidden from your Texts list. The contact stays; only this thread is cleared. A new text to them will start a fresh thread.${planned.length > 0 ? ` ${cancelled} cancelled.` : ""}`,
      confirmLabel: "Delete conversation",
      danger: true,
    });
    if (!sure) return;
    try {
      await apiClient.sms.deleteThread(key, latestOf(texts));
      writeDraft(draftName(thread), null);
      toast.success("Conversation deleted.");
      onDeleted();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not delete conversation."));
    }
  }

  function onSent() {
    load.reload();
    props.onSent();
  }

  return (
    <section
      aria-label={`Conversation with ${threadName(thread)}`}
      onPointerDownCapture={() => setTouched(true)}
      onKeyDownCapture={() => setTouched(true)}
      className="flex min-w-0 flex-1 flex-col px-(--content-inset)"
    >
      <ConversationHeader thread={thread} onBack={onBack} onDelete={remove} />
      <Messages
        load={load}
        onEarlier={() => setMost(most + AT_ONCE)}
        onSendNow={({ id }) => sendLate(id).then(onSent)}
      />
      <Composer
        thread={thread}
        version={version}
        ownNumber={writtenTo(texts)}
        autoFocus={props.isChosen}
        onSent={onSent}
      />
    </section>
  );
}

/** To which of the user's numbers they wrote last. */
const writtenTo = (texts: readonly SmsMessage[]) =>
  texts.findLast(({ direction }) => direction === "inbound")?.to_number ?? null;

/** The last one to come in or be written, whatever its time. */
const latestOf = (texts: readonly SmsMessage[]) =>
  texts.toSorted((one, other) => one.created_at.localeCompare(other.created_at)).at(-1)?.id;
