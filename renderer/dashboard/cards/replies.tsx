import { Mail, MessageCircle } from "lucide-react";
import { Link } from "react-router";
import { MAX_PREVIEW_LENGTH, type WaitingReply } from "../../../domain/api/dashboard.ts";
import { Avatar, NumberAvatar } from "../../ui/avatar.tsx";
import { countOf } from "../../ui/counts.ts";
import { formatRelativeTime, relativeTimeText } from "../../ui/dates.ts";
import { nameInitials } from "../../ui/names.ts";
import { WidgetCard, WidgetEmpty } from "../widget-card.tsx";
import { COULD_NOT_LOAD, SEE_NOTICE } from "../words.ts";
import type { CardProps, Home } from "./home.ts";
import { Tile } from "./tile.tsx";

const MAX_ROWS = 8;

const PAGES = { sms: "/sms", email: "/inbox" };

/** Returns the page of the newest message. */
const pageOf = ([newest]: WaitingReply[]) => PAGES[newest?.kind ?? "sms"];

const hasFailed = (home: Home) => home.hasFailed("texts") || home.hasFailed("emails");

/** True if messages can't be received at the moment. Then nobody knows whether everything is answered. */
const isReceivingStopped = ({ data }: Home) =>
  data.figures.stopped.some(({ isMessages }) => isMessages);

export function GlanceReplies({ home }: CardProps) {
  const { replies } = home.data.figures;
  const nothing = hasFailed(home)
    ? { value: COULD_NOT_LOAD, sub: SEE_NOTICE }
    : {
        value: "Nothing waiting",
        sub: isReceivingStopped(home) ? SEE_NOTICE : "Every text and email is answered",
      };
  return (
    <Tile
      home={home}
      icon={MessageCircle}
      tile="green"
      label="Needs a reply"
      {...(replies.length > 0
        ? { value: countOf(replies.length, "conversation"), sub: countsText(replies) }
        : nothing)}
      to={pageOf(replies)}
    />
  );
}

function countsText(replies: WaitingReply[]): string {
  const texts = replies.filter(({ kind }) => kind === "sms").length;
  const oldest = relativeTimeText(replies.at(-1)?.at);
  const emails = replies.length - texts;
  const kinds = [texts && countOf(texts, "text"), emails && countOf(emails, "email")];
  return `${kinds.filter(Boolean).join(", ")}, oldest ${oldest}`;
}

export function NeedsReplyCard({ home }: CardProps) {
  const { replies } = home.data.figures;
  const to = pageOf(replies);
  return (
    <WidgetCard
      title="Needs a reply"
      note={replies.length > 0 ? replies.length.toLocaleString() : undefined}
      icon={MessageCircle}
      tile="green"
      seeAll={{ to, label: to === PAGES.email ? "Open email" : "Open texts" }}
      loading={home.loading}
    >
      {replies.length === 0 && (
        <WidgetEmpty
          failure={hasFailed(home) && "Couldn't load your conversations."}
          icon={MessageCircle}
          title="Nothing waiting on you."
          hint={isReceivingStopped(home) ? SEE_NOTICE : "Every text and email has been answered."}
        />
      )}
      <ul>
        {replies.slice(0, MAX_ROWS).map((reply) => (
          <Reply key={reply.kind + reply.thread} reply={reply} />
        ))}
      </ul>
    </WidgetCard>
  );
}

function Reply({ reply }: { reply: WaitingReply }) {
  const { kind, thread, what, at } = reply;
  const who = reply.who ?? "Someone";
  const Icon = kind === "sms" ? MessageCircle : Mail;
  return (
    <li className="border-line border-t">
      <Link
        to={`${PAGES[kind]}?thread=${encodeURIComponent(thread)}`}
        className="flex gap-3 py-2 hover:bg-quiet"
      >
        {/\p{L}/u.test(who) ? (
          <Avatar size={28} initials={nameInitials(who)} seed={who} />
        ) : (
          <NumberAvatar size={28} />
        )}
        <span className="min-w-0 flex-1 leading-5">
          <span className="wrap-anywhere line-clamp-3">
            <span className="font-medium">
              {who} {kind === "sms" ? "texted" : "emailed"}
            </span>{" "}
            <span className="text-second">{quoteText(reply)}</span>
          </span>
          <span className="flex items-center gap-1.5 text-second text-small">
            <Icon size={13} />
            {formatRelativeTime(at)}
          </span>
        </span>
      </Link>
    </li>
  );

  function quoteText({ kind }: WaitingReply): string {
    if (!what) return kind === "sms" ? "a picture" : "“(no subject)”";
    const isLong = kind === "sms" && what.length > MAX_PREVIEW_LENGTH;
    return `“${isLong ? `${what.slice(0, MAX_PREVIEW_LENGTH - 1)}…` : what}”`;
  }
}
