import { Link } from "react-router";
import { apiClient } from "../../api/client.ts";
import { keepForLater } from "../../ui/unsaved.ts";
import { useLoad } from "../../ui/use-load.ts";
import type { DocumentKind } from "../kinds.ts";

/** Companies in the EU send back invoices without their address. */
export function MissingAddress({ companyId, kind }: { companyId: string; kind: DocumentKind }) {
  const company = useLoad(() => apiClient.companies.get(companyId), [companyId]);
  return (
    company.state === "loaded" &&
    company.value?.addresses_json === "[]" && (
      <p className="text-small text-warning">
        This company has no address, so the {kind} shows none.{" "}
        <Link
          to={`/companies/${companyId}`}
          onClick={keepForLater}
          className="font-medium underline"
        >
          Add its address
        </Link>
      </p>
    )
  );
}
