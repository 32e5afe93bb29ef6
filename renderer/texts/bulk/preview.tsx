/** The message as the first recipients will read it. */
import type { PickedContact } from "../../../bridge/contract/contacts.ts";
import { formatPhone, smsPhoneOf } from "../../../domain/phone.ts";
import { fillTemplateVariables, templateContactOf } from "../../../domain/placeholders.ts";
import { contactFullName } from "../../records/contact-name.ts";
import { useAppStore } from "../../stores/app.ts";
import { Avatar } from "../../ui/avatar.tsx";

interface PreviewProps {
  recipients: readonly PickedContact[];
  message: string;
  /** Of the template. */
  name: string | undefined;
}

const SHOWN = 3;

export function Preview({ recipients, message, name }: PreviewProps) {
  const my_name = useAppStore((state) => state.displayName);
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
          <li key={contact.id} className="rounded-lg border border-line p-4">
            <div className="mb-2 flex items-center gap-3">
              <Avatar
                size="md"
                contactId={contact.id}
                firstName={contact.first_name}
                lastName={contact.last_name}
                color={contact.avatar_color}
              />
              <span className="font-semibold">{contactFullName(contact)}</span>
              <span className="text-muted text-small">
                {formatPhone(smsPhoneOf(contact)) || "—"}
              </span>
            </div>
            <p className="wrap-anywhere whitespace-pre-wrap">
              {fillTemplateVariables(message, templateContactOf(contact), { my_name })}
            </p>
          </li>
        ))}
      </ul>
    </>
  );
}
