import { useSearchParams } from "react-router";
import { apiClient } from "../../api/client.ts";
import { PageAwaited } from "../../records/page-states.tsx";
import { loadOrFallback } from "../../records/partial-load.ts";
import { pickedContact } from "../../records/picks.ts";
import { useLoad } from "../../ui/use-load.ts";
import { SendForm } from "./form.tsx";

export type SendSetup = Awaited<ReturnType<typeof loadSetup>>;

async function loadSetup(contactId: string | null) {
  const [templates, site, contact] = await Promise.all([
    apiClient.documents.templates.list(),
    apiClient.documents.site(),
    contactId ? loadOrFallback(apiClient.contacts.get(contactId), null, "", []) : null,
  ]);
  return { templates, site, contact: contact && pickedContact(contact) };
}

export function SendForSigningPage() {
  const [query] = useSearchParams();
  const template = query.get("template") ?? "";
  const contact = query.get("contact");
  const setup = useLoad(() => loadSetup(contact), [contact]);
  if (setup.state !== "loaded") return <PageAwaited load={setup} />;
  const name = ["document-send", template, contact].filter(Boolean).join(" ");
  return <SendForm key={name} name={name} setup={setup.value} templateId={template} />;
}
