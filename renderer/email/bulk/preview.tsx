import type { ReactNode } from "react";
import { renderMessageTemplate, templateContactOf } from "../../../domain/placeholders.ts";
import { apiClient } from "../../api/client.ts";
import { ownTemplateOptions } from "../../records/messages/merge-fields.ts";
import { RecipientCard } from "../../records/messages/recipient-card.tsx";
import { useLoad } from "../../ui/use-load.ts";
import type { EmailText } from "./template-step.tsx";

interface PreviewProps {
  firstId: string | undefined;
  text: EmailText;
}

export function Preview({ firstId, text }: PreviewProps) {
  const load = useLoad(async () => (firstId ? apiClient.contacts.get(firstId) : null), [firstId]);
  const first = load.state === "loaded" ? load.value : null;
  const email =
    first && renderMessageTemplate(text, templateContactOf(first), ownTemplateOptions());
  return (
    <>
      <h3 className="mb-2 text-lead">Preview · rendered against the first recipient</h3>
      {email ? (
        <RecipientCard contact={first} address={`→ ${first.email ?? "—"}`}>
          <dl>
            <Part label="Subject">
              <span className="font-medium">{email.subject || "(empty)"}</span>
            </Part>
            <Part label="Body">{email.body}</Part>
          </dl>
        </RecipientCard>
      ) : (
        <p className="text-second">
          {load.state === "loading" ? "Loading…" : "No recipients selected."}
        </p>
      )}
      <p className="mt-3 text-muted text-small">
        Each recipient gets their own rendering — variables substitute against their own data at
        send time.
      </p>
    </>
  );
}

const Part = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="mt-3">
    <dt className="text-muted text-small">{label}</dt>
    <dd className="wrap-anywhere whitespace-pre-wrap">{children}</dd>
  </div>
);
