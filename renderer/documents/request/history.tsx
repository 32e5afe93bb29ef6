import type { SigningRequestReply } from "../../../domain/api/documents.ts";
import { SideCard } from "../../ui/card.tsx";
import { dateAndTime } from "./dates.ts";

export const History = ({ reply: { request, events } }: { reply: SigningRequestReply }) => (
  <SideCard title="History">
    <ol className="flex flex-col gap-2.5">
      {events.map(({ at, event, label, who, ip, detail }) => (
        <li key={`${at} ${event} ${who}`} className="[overflow-wrap:anywhere]">
          {label}
          {who && ` · ${who}`}
          {event === "email_failed" && detail && <span className="text-danger"> — {detail}</span>}
          <span className="block text-muted text-small">
            {dateAndTime(at)}
            {ip && ` · IP ${ip}`}
          </span>
        </li>
      ))}
    </ol>
    <p className="mt-4 border-line border-t pt-3 text-muted text-small [overflow-wrap:anywhere]">
      Fingerprint of the document as sent (SHA-256): {request.original_sha256}
    </p>
    {request.signed_sha256 && (
      <p className="mt-2 text-muted text-small [overflow-wrap:anywhere]">
        Signed PDF: {request.signed_sha256}
      </p>
    )}
  </SideCard>
);
