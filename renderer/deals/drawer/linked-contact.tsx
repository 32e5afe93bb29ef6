import { ArrowRight } from "lucide-react";
import { Link } from "react-router";
import { apiClient } from "../../api/client.ts";
import { contactFullName } from "../../records/contact-name.ts";
import { SectionLabel } from "../../records/page/panel.tsx";
import { Avatar } from "../../ui/avatar.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { useReturn } from "../../ui/use-return.ts";

export function LinkedContact({ id }: { id: string }) {
  const load = useLoad(() => apiClient.contacts.get(id), [id]);
  useReturn(load.reload);
  const contact = load.state === "loaded" ? load.value : null;
  if (!contact) return null;
  const { first_name, last_name, company_name, email } = contact;
  return (
    <section>
      <SectionLabel>Linked contact</SectionLabel>
      <Link
        to={`/contacts/${id}`}
        className="flex items-center gap-3 rounded-md border border-edge px-3 py-2 hover:border-edge-strong hover:bg-quiet"
      >
        <Avatar
          size={34}
          contactId={id}
          firstName={first_name || (last_name ? "" : email)}
          lastName={last_name}
        />
        <span className="min-w-0 flex-1">
          <span className="block truncate font-semibold">{contactFullName(contact)}</span>
          <span className="block truncate text-second text-small">
            {[company_name, email].filter(Boolean).join(" · ")}
          </span>
        </span>
        <ArrowRight size={14} />
      </Link>
    </section>
  );
}
