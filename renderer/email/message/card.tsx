import { memo } from "react";
import type { EmailMessage } from "../../../bridge/contract/email.ts";
import { Avatar } from "../../ui/avatar.tsx";
import { classes } from "../../ui/classes.ts";
import { formatDateText } from "../../ui/dates.ts";
import { useNearness } from "../../ui/use-nearness.ts";
import { initialsFor, parseAddressList, peopleIn, senderName } from "./addresses.ts";
import { AttachmentList } from "./attachments.tsx";
import { EmailMessageBody } from "./body.tsx";
import { EmailTrackingBadge } from "./tracking.tsx";

interface EmailMessageCardProps {
  message: EmailMessage;
  expanded: boolean;
  /** Always expanded. */
  last: boolean;
  onToggle: (id: string) => void;
}

/** Memoized, because a conversation may have hundreds of emails. */
export const EmailMessageCard = memo(function EmailMessageCard(props: EmailMessageCardProps) {
  const { message, expanded, last, onToggle } = props;
  const head = <Head message={message} />;
  const look = "@container flex h-13 w-full items-center gap-3 text-left";
  return (
    <>
      {last ? (
        <div className={look}>{head}</div>
      ) : (
        <button
          type="button"
          aria-expanded={expanded}
          onClick={() => onToggle(message.id)}
          className={classes(look, "rounded-sm outline-offset-[-2px]")}
        >
          {head}
        </button>
      )}
      {expanded && <Content message={message} />}
    </>
  );
});

/** Loads the content when the user scrolls near it, because hundreds of emails may be expanded. */
function Content({ message }: { message: EmailMessage }) {
  const { ref, isNear } = useNearness<HTMLDivElement>();
  return (
    <div
      ref={ref}
      aria-busy={!isNear}
      className={classes("flex flex-col pb-6 pl-10 max-md:pl-0", !isNear && "h-40")}
    >
      {isNear && <EmailMessageBody message={message} />}
      {isNear && message.has_attachments === 1 && <AttachmentList messageId={message.id} />}
    </div>
  );
}

function Head({ message }: { message: EmailMessage }) {
  const { from_name: name, from_address: address } = message;
  return (
    <>
      <Avatar size={28} initials={initialsFor(name, address)} seed={name || address || "?"} />
      <span title={peopleIn(message)} className="flex min-w-0 flex-1 items-baseline gap-3">
        <span className="min-w-0 truncate font-semibold">{senderName(message)}</span>
        <OtherAddress message={message} />
      </span>
      <span className="flex shrink-0 gap-1.5 @max-[520px]:hidden">
        <EmailTrackingBadge message={message} />
      </span>
      <time className="shrink-0 text-second text-small">
        {formatDateText(message.received_at, "MMM d, yyyy · h:mm a")}
      </time>
    </>
  );
}

const MAX_NAMES = 3;
const MAX_HOST_LENGTH = 40;

/** Shows the sender's address, because anybody can use any name. Its end says who they are, so it is never cut off. */
function OtherAddress({ message }: { message: EmailMessage }) {
  const { direction, from_name, from_address } = message;
  if (direction === "outbound") {
    return <span className="min-w-0 truncate text-muted">{recipientsOf(message)}</span>;
  }
  if (!from_name || !from_address) return null;
  const hostStart = Math.max(0, from_address.lastIndexOf("@"));
  const host = from_address.slice(hostStart);
  return (
    <span className="flex max-w-[85%] shrink-0 text-muted">
      <span className="truncate">{from_address.slice(0, hostStart)}</span>
      <span className="shrink-0">
        {host.length > MAX_HOST_LENGTH ? `@…${host.slice(-MAX_HOST_LENGTH)}` : host}
      </span>
    </span>
  );
}

function recipientsOf({ to_addresses }: EmailMessage): string {
  const names = parseAddressList(to_addresses)
    .slice(0, MAX_NAMES)
    .map((address) => address.split("@")[0]);
  return `to ${names.join(", ") || "…"}`;
}
