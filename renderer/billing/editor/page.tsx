import { Navigate, useParams, useSearchParams } from "react-router";
import { SetupNotice, useSetupCapabilities } from "../../dashboard/index.ts";
import { nullIfMissing } from "../../records/page/absent.tsx";
import { BackLink } from "../../records/page/back-link.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { type DocumentKind, listOf } from "../kinds.ts";
import { DocumentAbsent } from "../pages/frame.tsx";
import { Editor } from "./editor.tsx";
import { loadSetup } from "./setup.ts";

export const InvoiceEditorPage = () => <EditorPage kind="invoice" />;
export const QuoteEditorPage = () => <EditorPage kind="quote" />;

function EditorPage({ kind }: { kind: DocumentKind }) {
  const { id } = useParams();
  const [query] = useSearchParams();
  const contact = query.get("contact");
  const company = query.get("company");
  const billed = contact
    ? { kind: "contact" as const, id: contact }
    : company
      ? { kind: "company" as const, id: company }
      : null;
  const setup = useLoad(
    () => nullIfMissing(loadSetup(kind, id, billed)),
    [kind, id, contact, company],
  );
  const capabilities = useSetupCapabilities();

  if (!id && capabilities?.invoicing === false) return <DetailsFirst kind={kind} />;
  const found = setup.state === "loaded" && setup.value;
  if (!found) return <DocumentAbsent noun={kind} load={setup} />;
  const { draft, failed } = found;
  if (draft && draft.status !== "draft") return <Navigate replace to={`/${kind}s/${draft.id}`} />;
  return (
    <Editor
      // When the missing defaults have loaded, the editor starts again, so that unchanged fields get them.
      key={[kind, id, billed?.id, ...failed].join()}
      kind={kind}
      name={[kind, id ?? "new", billed?.id].filter(Boolean).join(" ")}
      setup={found}
      onRetry={setup.reload}
    />
  );
}

const DetailsFirst = ({ kind }: { kind: DocumentKind }) => (
  <div className="max-w-160 px-(--content-inset) py-5">
    <BackLink {...listOf(kind)} />
    <h1 className="mt-1 text-title">New {kind}</h1>
    <p className="mb-5 text-second">
      Almost — {kind}s carry your business name and address, so that goes in first.
    </p>
    <SetupNotice need="invoicing" />
  </div>
);
