import { useLayoutEffect } from "react";
import { useParams } from "react-router";
import type { SigningRequestReply } from "../../../domain/api/documents.ts";
import { apiClient } from "../../api/client.ts";
import { nullIfMissing, RecordAbsent } from "../../records/page/absent.tsx";
import { BackLink } from "../../records/page/back-link.tsx";
import { PaperHead } from "../../records/page/paper-head.tsx";
import { useActions } from "../../records/page/use-actions.ts";
import { formatDateText } from "../../ui/dates.ts";
import { Band } from "../../ui/page.tsx";
import { Desk } from "../../ui/paper.tsx";
import { reachWords } from "../../ui/reach-note.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { usePoll } from "../../ui/use-poll.ts";
import { useReturn } from "../../ui/use-return.ts";
import { prepareToOpen } from "../pdf/open.ts";
import { PdfPages } from "../pdf/pages.tsx";
import { SigningPill } from "../status.tsx";
import { RequestButtons } from "./buttons.tsx";
import { dateAndTime } from "./dates.ts";
import { failedMails } from "./failed-mails.ts";
import { History } from "./history.tsx";
import { Signers } from "./signers.tsx";

const DOCUMENTS = { to: "/documents", label: "Documents" };
/** The signed copy is made some seconds after the last signature. */
const COPY_POLL_MS = 3_000;
const SIGNERS_POLL_MS = 30_000;

export function SigningRequestPage() {
  const { id = "" } = useParams();
  return <RequestDetails key={id} id={id} />;
}

function RequestDetails({ id }: { id: string }) {
  useLayoutEffect(prepareToOpen, []);
  const load = useLoad(() => nullIfMissing(apiClient.documents.requests.get(id)), []);
  const actions = useActions(load.reload);
  const reply = load.state === "loaded" ? load.value : null;
  const isSigned = reply?.request.has_signed_file ?? false;
  const pdf = useLoad(
    async () => reply && apiClient.documents.requests.pdf(id, isSigned ? "signed" : "file"),
    [reply !== null, isSigned],
    { keep: true },
  );
  const isSealing = reply?.request.status === "completed" && !isSigned;
  usePoll(
    () => (isSealing || reply?.request.status === "sent") && load.reload(),
    isSealing ? COPY_POLL_MS : SIGNERS_POLL_MS,
  );
  useReturn(load.reload);
  if (!reply) {
    return (
      <div className="px-(--content-inset) py-4">
        <BackLink {...DOCUMENTS} />
        <RecordAbsent load={load} noun="document" list={{ to: "/documents", name: "documents" }} />
      </div>
    );
  }
  const { request } = reply;
  const problem = actions.problem ?? (load.state === "loaded" ? load.error : null);
  return (
    <div data-fills-sheet className="flex h-full min-h-0 flex-col">
      <PaperHead
        back={DOCUMENTS}
        title={
          <>
            <h1 className="min-w-0 truncate text-title">{request.title}</h1>
            <SigningPill of={request} />
          </>
        }
        facts={factsOf(request)}
        actions={
          <RequestButtons
            request={request}
            actions={actions}
            isReached={reply.reach === "everybody"}
          />
        }
      />
      {problem && <Band tone="danger">{problem}</Band>}
      <Notes reply={reply} />
      <div className="flex min-h-0 flex-1 flex-col overflow-y-auto">
        <Desk
          sideFirst
          side={
            <>
              <Signers reply={reply} actions={actions} />
              <History reply={reply} />
            </>
          }
        >
          {pdf.state === "failed" ? (
            <p role="alert" className="py-20 text-center text-danger">
              {pdf.error}
            </p>
          ) : (
            <PdfPages data={pdf.state === "loaded" ? pdf.value : null} sizes={request.pages} />
          )}
        </Desk>
      </div>
    </div>
  );
}

function factsOf({ status, sent_at, expires_at }: SigningRequestReply["request"]): string {
  const sent = sent_at ? `Sent ${dateAndTime(sent_at)}` : "Not sent to anybody yet";
  // `expires_at` is the midnight that ends the last day.
  const lastDay = new Date(Date.parse(expires_at) - 1).toISOString();
  return status === "sent" ? `${sent} · can be signed until ${formatDateText(lastDay)}` : sent;
}

function Notes({ reply }: { reply: SigningRequestReply }) {
  const { request, signers, reach } = reply;
  const failed = failedMails(reply);
  return (
    <>
      {signers
        .filter(({ id }) => failed.has(id))
        .map(({ id, name, is_sender }) => {
          const detail = failed.get(id);
          return (
            <Band key={id} tone="danger">
              The email to {is_sender ? "you" : name} did not send
              {detail ? `: ${detail.replace(/\.?$/, ".")}` : "."}{" "}
              {is_sender
                ? "You can sign from here with Sign it now."
                : "Fix the cause, then press Remind to try again."}
            </Band>
          );
        })}
      {request.status === "completed" && !request.has_signed_file && (
        <Band tone={request.sealing_problem ? "danger" : undefined}>
          {request.sealing_problem
            ? `The signed copy could not be made yet: ${request.sealing_problem} It is tried again by itself.`
            : "Everybody has signed. The signed copy is being made…"}
        </Band>
      )}
      {request.status === "voided" && (
        <Band>
          Cancelled {dateAndTime(request.voided_at)}
          {request.void_reason ? ` — ${request.void_reason}` : "."}
        </Band>
      )}
      {request.status === "sent" && reach !== "everybody" && (
        <Band>
          <span className="text-warning">
            Nobody is emailed a link: it opens {reachWords(reach)} only. Open or copy it beside each
            signer.
          </span>
        </Band>
      )}
    </>
  );
}
