import { ConciergeBell, Mail, MessageCircle, Voicemail } from "lucide-react";
import { Link } from "react-router";
import {
  type CallerMessage,
  type DashboardFigures,
  MAX_PREVIEW_LENGTH,
  type WaitingReply,
} from "../../../domain/api/dashboard.ts";
import { Avatar, NumberAvatar } from "../../ui/avatar.tsx";
import { countOf } from "../../ui/counts.ts";
import { formatRelativeTime, relativeTimeText } from "../../ui/dates.ts";
import { nameInitials } from "../../ui/names.ts";
import { WidgetCard, WidgetEmpty } from "../widget-card.tsx";
import { COULD_NOT_LOAD, SEE_NOTICE } from "../words.ts";
import type { CardProps, Home } from "./home.ts";
import { Tile } from "./tile.tsx";

/** The card scrolls, so that older voicemails can be reached, too. */
const MAX_ROWS = 100;

type Message = WaitingReply | CallerMessage;

const KINDS = {
  sms: { page: "/sms", seeAll: "Open texts", icon: MessageCircle, did: "texted" },
  email: { page: "/inbox", seeAll: "Open email", icon: Mail, did: "emailed" },
  voicemail: { page: "/phone", seeAll: "Open phone", icon: Voicemail, did: "left a voicemail" },
  ilvy: {
    page: "/frontdesk",
    seeAll: "Open Frontdesk",
    icon: ConciergeBell,
    did: "left a message with Ilvy",
  },
};

/** Newest first. */
const messagesIn = ({ replies, caller_messages = [] }: DashboardFigures): Message[] =>
  [...replies, ...caller_messages].sort((a, b) => (a.at < b.at ? 1 : -1));

/** Returns the kind of the newest message. Its page is the one to open. */
const kindOf = ([newest]: Message[]) => KINDS[newest?.kind ?? "sms"];

const hasFailed = (home: Home) => home.hasFailed("texts") || home.hasFailed("emails");

/** What Home says if no message waits. */
function nothingWaits({ data }: Home): string {
  const { stopped, unread_texts, has_unread_emails } = data.figures;
  // Messages can't be received at the moment, so nobody knows whether everything has been read.
  if (stopped.some(({ isMessages }) => isMessages)) return SEE_NOTICE;
  return unread_texts > 0 || has_unread_emails
    ? "No unread message needs a reply"
    : "Every text and email has been read";
}

export function GlanceReplies({ home }: CardProps) {
  const messages = messagesIn(home.data.figures);
  const nothing = hasFailed(home)
    ? { value: COULD_NOT_LOAD, sub: SEE_NOTICE }
    : { value: "Nothing waiting", sub: nothingWaits(home) };
  return (
    <Tile
      home={home}
      icon={MessageCircle}
      tile="green"
      label="Needs a reply"
      {...(messages.length > 0
        ? { value: countOf(messages.length, "conversation"), sub: countsText(messages) }
        : nothing)}
      to={kindOf(messages).page}
    />
  );
}

function countsText(messages: Message[]): string {
  const texts = messages.filter(({ kind }) => kind === "sms").length;
  const emails = messages.filter(({ kind }) => kind === "email").length;
  const calls = messages.length - texts - emails;
  const oldest = relativeTimeText(messages.at(-1)?.at);
  const kinds = [
    texts && countOf(texts, "text"),
    emails && countOf(emails, "email"),
    calls && countOf(calls, "call"),
  ];
  return `${kinds.filter(Boolean).join(", ")}, oldest ${oldest}`;
}

export function NeedsReplyCard({ home }: CardProps) {
  const messages = messagesIn(home.data.figures);
  const { page, seeAll } = kindOf(messages);
  const nothing = nothingWaits(home);
  return (
    <WidgetCard
      title="Needs a reply"
      note={messages.length > 0 ? messages.length.toLocaleString() : undefined}
      icon={MessageCircle}
      tile="green"
      seeAll={{ to: page, label: seeAll }}
      loading={home.loading}
    >
      {messages.length === 0 && (
        <WidgetEmpty
          failure={hasFailed(home) && "Couldn't load your conversations."}
          icon={MessageCircle}
          title="Nothing waiting on you."
          hint={nothing === SEE_NOTICE ? nothing : `${nothing}.`}
        />
      )}
      <ul>
        {messages.slice(0, MAX_ROWS).map((message) => (
          <MessageRow key={linkOf(message)} message={message} />
        ))}
      </ul>
    </WidgetCard>
  );
}

function linkOf(message: Message): string {
  const { page } = KINDS[message.kind];
  return "thread" in message
    ? `${page}?thread=${encodeURIComponent(message.thread)}`
    : `${page}?call=${message.id}`;
}

function MessageRow({ message }: { message: Message }) {
  const who = message.who ?? "Someone";
  const { icon: Icon, did } = KINDS[message.kind];
  return (
    <li className="border-line border-t">
      <Link to={linkOf(message)} className="flex gap-3 py-2 hover:bg-quiet">
        {/\p{L}/u.test(who) ? (
          <Avatar size={28} initials={nameInitials(who)} seed={who} />
        ) : (
          <NumberAvatar size={28} />
        )}
        <span className="min-w-0 flex-1 leading-5">
          <span className="wrap-anywhere line-clamp-3">
            <span className="font-medium">
              {who} {did}
            </span>{" "}
            <span className="text-second">{quoteText(message)}</span>
          </span>
          <span className="flex items-center gap-1.5 text-second text-small">
            <Icon size={13} />
            {formatRelativeTime(message.at)}
          </span>
        </span>
      </Link>
    </li>
  );
}

const WITHOUT_TEXT = { sms: "a picture", email: "“(no subject)”", voicemail: "", ilvy: "" };

function quoteText({ kind, what }: Message): string {
  if (!what) return WITHOUT_TEXT[kind];
  const isLong = kind !== "email" && what.length > MAX_PREVIEW_LENGTH;
  const text = isLong ? `${what.slice(0, MAX_PREVIEW_LENGTH - 1)}…` : what;
  // Ilvy's summary isn't in the caller's words.
  return kind === "ilvy" ? text : `“${text}”`;
}
