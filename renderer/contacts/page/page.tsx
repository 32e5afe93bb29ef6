import { useState } from "react";
import { useParams } from "react-router";
import type { Contact } from "../../../domain/api/contacts.ts";
import { ContactFormDialog } from "../../records/contact-form/dialog.tsx";
import { useKeptState } from "../../records/list/kept-state.ts";
import { RecordAbsent } from "../../records/page/absent.tsx";
import { RecordBody } from "../../records/page/body.tsx";
import { useRecordParts } from "../../records/page/record-parts.tsx";
import { LoadFailureBanner } from "../../records/page-states.tsx";
import { keepEarlier, useEarlierHistory } from "../../records/timeline/history.ts";
import type { PageRecord } from "../../stores/record-parts.ts";
import { useLoad } from "../../ui/use-load.ts";
import { ContactDetails } from "./details.tsx";
import { ContactHeader } from "./header.tsx";
import { loadContactPage } from "./load.ts";
import { useContactTabs } from "./tabs.tsx";

export function ContactDetailPage() {
  const { id = "" } = useParams();
  // The key creates a new page for each contact, so that nothing of the contact before is shown.
  return <ContactPage key={id} id={id} />;
}

function ContactPage({ id }: { id: string }) {
  const load = useLoad(() => loadContactPage(id), [id], { join: keepEarlier });
  const earlier = useEarlierHistory({ contact_id: id }, load);
  const data = load.state === "loaded" ? load.value : null;
  const contact = data?.contact ?? null;
  const record: PageRecord | null = contact && { kind: "contact", contact };
  const parts = useRecordParts(record, data, load.reload);
  const [editing, setEditing] = useState(false);
  const [tab, setTab] = useKeptState("tab", () => "timeline");
  const change = load.state === "loaded" ? load.change : () => {};
  const tabs = useContactTabs({
    data,
    earlier,
    change,
    reload: load.reload,
    showNotes: () => setTab("notes"),
  });

  if (!data || !contact) {
    return <RecordAbsent load={load} noun="contact" list={{ to: "/contacts", name: "contacts" }} />;
  }

  const changeContact = (edit: (now: Contact) => Contact) =>
    change((all) => ({ ...all, contact: all.contact && edit(all.contact) }));
  return (
    <div className="flex min-h-full flex-col">
      <LoadFailureBanner
        failed={data.failed}
        onRetry={load.reload}
        className="mx-(--content-inset) mt-4"
      />
      <ContactHeader
        contact={contact}
        deals={data.deals}
        actions={parts.actions}
        figures={parts.figures}
        change={changeContact}
        reload={load.reload}
        onEdit={() => setEditing(true)}
      />
      <RecordBody
        tabs={[...tabs, ...parts.tabs]}
        active={tab}
        onTab={setTab}
        rail={
          <ContactDetails
            contact={contact}
            tasks={data.tasks}
            onEdit={() => setEditing(true)}
            change={changeContact}
          />
        }
      />
      <ContactFormDialog
        open={editing}
        editingContact={contact}
        onClose={() => setEditing(false)}
        onSaved={load.reload}
      />
    </div>
  );
}
