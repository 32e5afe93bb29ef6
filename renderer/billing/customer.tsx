import type { BilledDocument } from "../../domain/api/billing/documents.ts";
import { CompanyAvatar } from "../records/company-avatar.tsx";
import { Avatar } from "../ui/avatar.tsx";
import { nameInitials } from "../ui/names.ts";

type Billed = Pick<BilledDocument, "customer_name" | "contact_id" | "company_id">;

export function Customer({ of }: { of: Billed }) {
  const { customer_name: name, contact_id, company_id } = of;
  if (!name) return <span className="text-muted">—</span>;
  return (
    <span className="flex min-w-0 items-center gap-2.5">
      {company_id ? (
        <CompanyAvatar name={name} />
      ) : (
        <Avatar
          size="sm"
          initials={nameInitials(name)}
          seed={name}
          contactId={contact_id ?? undefined}
        />
      )}
      <span className="truncate">{name}</span>
    </span>
  );
}
