/** The message as the first recipients will read it. */
import type { PickedContact } from "../../../bridge/contract/contacts.ts";
import { formatPhone, smsPhoneOf } from "../../../domain/phone.ts";
import { fillTemplateVariables } from "../../../domain/placeholders.ts";
import { useMergeValues } from "../../records/messages/merge-fields.ts";
import { RecipientCard } from "../../records/messages/recipient-card.tsx";
import { useAppStore } from "../../stores/app.ts";

interface PreviewProps {
  recipients: readonly PickedContact[];
  message: string;
  /** Of the template. */
  name: string | undefined;
}

const SHOWN = 3;

export function Preview({ recipients, message, name }: PreviewProps) {
  const first = recipients.slice(0, SHOWN);
  return (
    <>
      <h3 className="mb-2 text-lead">
        Preview · {first.length} of {recipients.length.toLocaleString()}{" "}
        <span className="font-normal text-muted">· {name ?? "Custom message"}</span>
      </h3>
      {first.length === 0 && <p className="text-second">No contacts match this audience.</p>}
      <ul className="flex flex-col gap-3">
        {first.map((contact) => (
          <li key={contact.id}>
            <RecipientCard contact={contact} address={formatPhone(smsPhoneOf(contact)) || "—"}>
              <Filled contact={contact} message={message} />
            </RecipientCard>
          </li>
        ))}
      </ul>
    </>
  );
}

function Filled({ contact, message }: { contact: PickedContact; message: string }) {
  const my_name = useAppStore((state) => state.displayName);
  const values = useMergeValues(contact);
  return (
    <p className="wrap-anywhere whitespace-pre-wrap">
      {values ? fillTemplateVariables(message, values, { my_name }) : "Loading…"}
    </p>
  );
}
