import { Check, Clock, X } from "lucide-react";
import { useState } from "react";
import { Link } from "react-router";
import { toast } from "sonner";
import type { RequestSigner, SigningRequestReply } from "../../../domain/api/documents.ts";
import { apiClient } from "../../api/client.ts";
import type { Actions } from "../../records/page/use-actions.ts";
import { CardAction, SideCard } from "../../ui/card.tsx";
import { copyToClipboard } from "../../ui/clipboard.ts";
import { ExternalLink } from "../../ui/external-link.tsx";
import { AddressForm } from "./address-form.tsx";
import { dateAndTime } from "./dates.ts";
import { failedMails } from "./failed-mails.ts";

const MARKS = {
  signed: [Check, "bg-success/10 text-success"],
  declined: [X, "bg-danger/10 text-danger"],
  pending: [Clock, "bg-warning/10 text-warning"],
} as const;

/** How the signer got the link. */
const REACHED: Record<string, string> = { sent: "emailed", reminded: "emailed", texted: "texted" };

interface SignersProps {
  reply: SigningRequestReply;
  actions: Actions;
}

export function Signers({ reply, actions }: SignersProps) {
  const { request, signers, reach } = reply;
  const failed = failedMails(reply);
  return (
    <SideCard title={`Signers${request.ordered ? " (in order)" : ""}`} rows>
      {signers.map((signer) => {
        const { id, name, contact_id, is_sender, status, notified_at, sign_url } = signer;
        const [Icon, look] = MARKS[status];
        const isAsked =
          notified_at !== null || failed.has(id) || (reach !== "everybody" && sign_url);
        return (
          <div key={id} className="flex gap-2.5 border-line border-t py-2.5">
            <span
              className={`flex size-5 shrink-0 items-center justify-center rounded-full ${look}`}
            >
              <Icon size={12} />
            </span>
            <div className="min-w-0 flex-1">
              <p className="[overflow-wrap:anywhere]">
                {contact_id ? (
                  <Link to={`/contacts/${contact_id}`} className="font-semibold hover:underline">
                    {name}
                  </Link>
                ) : (
                  <span className="font-semibold">{name}</span>
                )}
                {is_sender && " (you)"}
                <span className="text-second"> · {signer.role_label || signer.role}</span>
              </p>
              <p className="text-second text-small [overflow-wrap:anywhere]">
                {signer.email || "No email address"}
                <span className="block">{stateOf(reply, signer, failed.has(id))}</span>
                {signer.filled_in?.map(({ label, answer }) => (
                  <span key={label} className="block whitespace-pre-line">
                    {label}: <span className="text-ink">{answer}</span>
                  </span>
                ))}
              </p>
              {request.status === "sent" && status === "pending" && (
                <div className="-ml-1.5 flex flex-wrap gap-x-3 empty:hidden">
                  {sign_url && (
                    <ExternalLink
                      href={sign_url}
                      className="flex h-6 items-center px-1.5 text-small"
                    >
                      Sign it now
                    </ExternalLink>
                  )}
                  {!is_sender && isAsked && (
                    <LinkActions
                      requestId={request.id}
                      signer={signer}
                      actions={actions}
                      isReached={reach === "everybody"}
                    />
                  )}
                </div>
              )}
            </div>
          </div>
        );
      })}
    </SideCard>
  );
}

interface LinkActionsProps {
  requestId: string;
  signer: RequestSigner;
  actions: Actions;
  /** Whether signers elsewhere can open their links. */
  isReached: boolean;
}

function LinkActions({ requestId, signer, actions, isReached }: LinkActionsProps) {
  const { id, name, contact_id } = signer;
  const { link, text, remind } = apiClient.documents.requests;
  const isBusy = actions.running !== null;
  const [isEditingAddress, setEditingAddress] = useState(false);

  async function copy() {
    const { url } = await link(requestId, id);
    if (await copyToClipboard(url)) {
      toast.success(`${name}'s link is copied. It signs as them: share it only with ${name}.`);
    } else throw new Error("Could not copy the link.");
  }

  if (isEditingAddress) {
    return (
      <AddressForm
        requestId={requestId}
        signer={signer}
        actions={actions}
        onClose={() => setEditingAddress(false)}
      />
    );
  }
  return (
    <>
      <CardAction disabled={isBusy} onClick={() => actions.run("link", copy)}>
        Copy link
      </CardAction>
      {isReached && contact_id && (
        <CardAction
          disabled={isBusy}
          onClick={() => actions.run("text", () => text(requestId, id), `Link texted to ${name}.`)}
        >
          Text link
        </CardAction>
      )}
      {isReached && (
        <CardAction
          disabled={isBusy}
          onClick={() =>
            actions.run("remind", () => remind(requestId, id), `Reminder sent to ${name}.`)
          }
        >
          Remind
        </CardAction>
      )}
      {isReached && !contact_id && (
        <CardAction disabled={isBusy} onClick={() => setEditingAddress(true)}>
          Change address
        </CardAction>
      )}
    </>
  );
}

function stateOf(
  { events }: SigningRequestReply,
  signer: RequestSigner,
  hasFailed: boolean,
): string {
  const { id, status, signed_at, declined_at, decline_reason, viewed_at, notified_at } = signer;
  if (status === "signed") return `signed ${dateAndTime(signed_at)}`;
  if (status === "declined") {
    return `declined ${dateAndTime(declined_at)}${decline_reason ? ` — “${decline_reason}”` : ""}`;
  }
  if (hasFailed) return "the email did not send";
  if (viewed_at) return `opened ${dateAndTime(viewed_at)}, not signed yet`;
  if (notified_at) {
    const last = events.findLast(({ event, signer_id }) => event in REACHED && signer_id === id);
    return `${REACHED[last?.event ?? ""] ?? "emailed"} ${dateAndTime(notified_at)}, not opened yet`;
  }
  return signer.sign_url ? "not opened yet" : "waiting for their turn";
}
