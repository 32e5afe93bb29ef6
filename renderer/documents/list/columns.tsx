import { Send } from "lucide-react";
import { useNavigate } from "react-router";
import type { SigningRequest, SigningTemplate } from "../../../domain/api/documents.ts";
import { EmptyCell } from "../../records/list/cells.tsx";
import type { ColumnOf } from "../../records/list/record-table.tsx";
import { shortDate } from "../../records/panels/dates.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { countOf } from "../../ui/counts.ts";
import { SigningPill } from "../status.tsx";

export const REQUEST_COLUMNS: Record<string, ColumnOf<SigningRequest>> = {
  signers: {
    label: "Signers",
    width: 160,
    grows: true,
    render: ({ signer_names }) => signer_names || <EmptyCell />,
  },
  status: { label: "Status", width: 176, render: (request) => <SigningPill of={request} /> },
  sent: {
    label: "Sent",
    width: 112,
    render: ({ sent_at }) => (sent_at ? shortDate(sent_at) : <EmptyCell />),
  },
  signed: {
    label: "Signed",
    width: 112,
    render: ({ completed_at }) => (completed_at ? shortDate(completed_at) : <EmptyCell />),
  },
};

export const TEMPLATE_COLUMNS: Record<string, ColumnOf<SigningTemplate>> = {
  holds: {
    label: "Pages and fields",
    width: 152,
    render: ({ pages, fields }) =>
      `${countOf(pages.length, "page")} · ${countOf(fields.length, "field")}`,
  },
  signers: {
    label: "Who signs",
    width: 120,
    grows: true,
    render: ({ roles }) => roles.map((role) => (role.is_sender ? "you" : role.label)).join(", "),
  },
  send: { label: "", width: 96, align: "right", render: ({ id }) => <SendButton id={id} /> },
};

function SendButton({ id }: { id: string }) {
  const navigate = useNavigate();
  return (
    <SecondaryButton
      size="sm"
      icon={Send}
      onClick={(event) => {
        event.stopPropagation();
        navigate(`/documents/send?template=${id}`);
      }}
    >
      Send
    </SecondaryButton>
  );
}
