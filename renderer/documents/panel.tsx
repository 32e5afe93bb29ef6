import { FileText, Send } from "lucide-react";
import { useNavigate } from "react-router";
import type { SigningRequest } from "../../domain/api/documents.ts";
import { apiClient } from "../api/client.ts";
import { appendPage, RestOfList, refreshFirstPage, useNextPage } from "../records/list/more.tsx";
import { ListRow, PanelEmpty } from "../records/page/panel.tsx";
import { shortDate } from "../records/panels/dates.ts";
import type { PageRecord, RecordPartProps } from "../stores/record-parts.ts";
import { SecondaryButton } from "../ui/button.tsx";
import { FailureLine } from "../ui/failure-line.tsx";
import { useLoad } from "../ui/use-load.ts";
import { SigningPill } from "./status.tsx";

const contactOf = (record: PageRecord) => (record.kind === "contact" ? record.contact.id : "");

const PAGE_SIZE = 50;

const documentsSentTo = (record: PageRecord, limit = PAGE_SIZE, offset = 0) =>
  apiClient.documents.requests.list({ contact_id: contactOf(record), limit, offset });

export const countDocuments = async (record: PageRecord): Promise<number> =>
  (await documentsSentTo(record, 0)).total;

export function DocumentsPanel({ record }: RecordPartProps) {
  const load = useLoad(() => documentsSentTo(record), [record], {
    keep: true,
    join: (fresh, shown) => ({
      ...fresh,
      requests: refreshFirstPage(fresh.requests, shown.requests, fresh.has_more),
    }),
  });
  const more = useNextPage(load, async ({ requests }) => {
    const next = await documentsSentTo(record, PAGE_SIZE, requests.length);
    return (now) => ({ ...next, requests: appendPage(now.requests, next.requests) });
  });
  if (load.state === "failed") {
    return <FailureLine onRetry={load.reload}>Couldn't load their documents.</FailureLine>;
  }
  if (load.state === "loading") return <PanelEmpty>Loading…</PanelEmpty>;
  const { requests, total } = load.value;
  if (requests.length === 0) return <PanelEmpty>Nothing sent to sign yet.</PanelEmpty>;
  return (
    <>
      {requests.map((request) => (
        <RequestRow key={request.id} request={request} />
      ))}
      <RestOfList shown={requests.length} total={total} more={more} />
    </>
  );
}

function RequestRow({ request }: { request: SigningRequest }) {
  return (
    <ListRow to={`/documents/${request.id}`}>
      <FileText size={16} className="text-second" />
      <span className="min-w-0 flex-1">
        <span className="flex items-center gap-2">
          <span className="truncate font-medium">{request.title}</span>
          <SigningPill of={request} />
        </span>
        <span className="block text-second text-small">
          {request.completed_at
            ? `Signed ${shortDate(request.completed_at)}`
            : `Sent ${shortDate(request.sent_at) || "—"}`}
        </span>
      </span>
    </ListRow>
  );
}

export function SendForSigningButton({ record }: RecordPartProps) {
  const navigate = useNavigate();
  return (
    <SecondaryButton
      size="sm"
      icon={Send}
      onClick={() => navigate(`/documents/send?contact=${contactOf(record)}`)}
    >
      Send for signing
    </SecondaryButton>
  );
}
