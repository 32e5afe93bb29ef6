import { smsPhoneOf } from "../../../domain/phone.ts";
import { fillTemplateVariables, templateContactOf } from "../../../domain/placeholders.ts";
import { apiClient } from "../../api/client.ts";
import { ownTemplateOptions } from "../../records/messages/merge-fields.ts";
import { RecipientCard } from "../../records/messages/recipient-card.tsx";
import { formatPhone } from "../../ui/phone.ts";
import { useLoad } from "../../ui/use-load.ts";

interface PreviewProps {
  ids: readonly string[];
  message: string;
  /** The name of the template. */
  name: string | undefined;
}

const MAX_PREVIEWS = 3;

export function Preview({ ids, message, name }: PreviewProps) {
  const first = ids.slice(0, MAX_PREVIEWS);
  const load = useLoad(
    () => Promise.all(first.map((id) => apiClient.contacts.get(id))),
    [first.join()],
  );
  const contacts = load.state === "loaded" ? load.value.filter((contact) => contact !== null) : [];
  return (
    <>
      <h3 className="mb-2 text-lead">
        Preview · {first.length} of {ids.length.toLocaleString()}{" "}
        <span className="font-normal text-muted">· {name ?? "Custom message"}</span>
      </h3>
      {first.length === 0 && <p className="text-second">No contacts match this audience.</p>}
      <ul className="flex flex-col gap-3">
        {contacts.map((contact) => (
          <li key={contact.id}>
            <RecipientCard contact={contact} address={formatPhone(smsPhoneOf(contact)) || "—"}>
              <p className="wrap-anywhere whitespace-pre-wrap">
                {fillTemplateVariables(message, templateContactOf(contact), ownTemplateOptions())}
              </p>
            </RecipientCard>
          </li>
        ))}
      </ul>
    </>
  );
}
