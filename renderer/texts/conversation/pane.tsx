/** Another conversation needs another `key`. */
import { useEffect, useRef, useState } from "react";
import { toast } from "sonner";
import type { SmsMessage, SmsThread } from "../../../bridge/contract/texts.ts";
import type { Contact } from "../../../domain/api/contacts.ts";
import { phoneKey } from "../../../domain/phone.ts";
import { apiClient } from "../../api/client.ts";
import { writeDraft } from "../../stores/drafts.ts";
import { confirm } from "../../ui/confirm.ts";
import { countOf } from "../../ui/counts.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { useLoad } from "../../ui/use-load.ts";
import { usePoll } from "../../ui/use-poll.ts";
import { useSeenValue } from "../../ui/use-seen-value.ts";
import { sendLate } from "../send-late.ts";
import { threadName } from "../thread-name.ts";
import { Composer } from "./composer.tsx";
import { ConversationHeader } from "./header.tsx";
import { type Conversation, Messages, NOTHING } from "./messages.tsx";
import { useUnseenAnswers } from "./unseen-answers.ts";
import { draftName } from "./use-text-draft.ts";

/** More messages would take long to draw, and users rarely read that far back. */
const PAGE_SIZE = 200;
/** While a message has one of these, the pane reloads often, because the user may watch it being sent. */
const SENDING_STATUSES = ["queued", "sending"];
const SENDING_POLL_MS = 4_000;

interface ConversationPaneProps {
  thread: SmsThread;
  /** Changes when there may be new messages. */
  version: unknown;
  /**
   * The user has opened the conversation. One that opens by itself is marked as read only after a click or a key press.
   */
  isOpened: boolean;
  /** The user has chosen the conversation in the list, so the composer gets the focus. */
  isChosen: boolean;
  /** Returns to the list. Only used if there is no room for both. */
  onBack: () => void;
  onRead: () => void;
  onSent: () => void;
  onDeleted: () => void;
}

export function ConversationPane(props: ConversationPaneProps) {
  const { version, onBack, onRead, onDeleted } = props;
  const { thread_key: key, contact_id, last_arrival } = props.thread;
  const [limit, setLimit] = useState(PAGE_SIZE);
  const load = useLoad<Conversation>(
    async () => {
      const [latest, contact] = await Promise.all([
        // Ask for one more, to know whether there are earlier messages.
        apiClient.sms.list({ threadKey: key, limit: limit + 1 }),
        // Load the contact again, too, because a new message may be a STOP.
        contact_id && apiClient.contacts.get(contact_id).catch(() => null),
      ]);
      const texts = latest.slice(0, limit).reverse();
      return { texts, hasEarlier: latest.length > limit, contact: contact || null };
    },
    [version, last_arrival, limit],
    { keep: true },
  );
  const { texts, contact } = load.state === "loaded" ? load.value : NOTHING;
  const thread = { ...props.thread, phone: numberToAnswer(texts, contact) ?? props.thread.phone };
  const unseenAnswers = useUnseenAnswers(key, texts);
  // Stays true when an error is followed by another try, so that the composer keeps the focus.
  const hasLoaded = useRef(false);
  hasLoaded.current ||= load.state !== "loading";
  const isShown = load.state === "loaded" && !load.refreshing;
  const isSending = texts.some(({ status }) => SENDING_STATUSES.includes(status ?? ""));
  usePoll(() => isSending && load.reload(), SENDING_POLL_MS);
  const [isTouched, setTouched] = useState(false);
  const isUnread = thread.unread_count > 0 && (props.isOpened || isTouched);
  const isSeen = useSeenValue(last_arrival, isUnread) === last_arrival;
  const latestOnRead = useRef(onRead);
  latestOnRead.current = onRead;
  useEffect(() => {
    if (!isShown || !isUnread || !isSeen) return;
    // If this fails, the next new message tries it again.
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
      await apiClient.sms.deleteThread(key, lastStoredId(texts));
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
        onEarlier={() => setLimit(limit + PAGE_SIZE)}
        onSendNow={({ id }) => sendLate(id).then(onSent)}
      />
      <Composer
        thread={thread}
        contact={contact}
        isReady={hasLoaded.current}
        ownNumber={lastReceived(texts)?.to_number ?? null}
        unseenAnswers={unseenAnswers}
        autoFocus={props.isChosen}
        onSent={onSent}
      />
    </section>
  );
}

const lastReceived = (texts: readonly SmsMessage[]) =>
  texts.findLast(({ direction }) => direction === "inbound");

/**
 * Returns the number from which the contact has written last, if they still have it. A reminder may have gone to their
 * other number since.
 */
function numberToAnswer(texts: readonly SmsMessage[], contact: Contact | null): string | null {
  const from = lastReceived(texts)?.from_number ?? null;
  const numbers = [contact?.phone, contact?.phone_secondary].filter(Boolean);
  return numbers.some((number) => phoneKey(number) === phoneKey(from)) ? from : null;
}

/** Returns the message that was stored last. It may have been sent before others. */
const lastStoredId = (texts: readonly SmsMessage[]) =>
  texts.toSorted((a, b) => a.created_at.localeCompare(b.created_at)).at(-1)?.id;
