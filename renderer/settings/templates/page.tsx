import { FileText, Mail, MessageCircle, Pencil, Trash2 } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import { confirmDelete, toastDeleted } from "../../records/confirm-delete.ts";
import { EmptyState } from "../../records/page-states.tsx";
import { Button } from "../../ui/button.tsx";
import { SegmentedControl } from "../../ui/choice.tsx";
import { countOf } from "../../ui/counts.ts";
import { formatDateText } from "../../ui/dates.ts";
import { PageHeader } from "../../ui/page.tsx";
import { StatusPill } from "../../ui/pill.tsx";
import { RowTool } from "../sortable-list.tsx";
import { useSettingsData } from "../use-settings-data.tsx";
import { TemplateEditor } from "./editor.tsx";
import { KINDS, type Kind, type Template } from "./kinds.ts";

export function TemplatesSettings() {
  const [kind, setKind] = useState<Kind>("sms");
  return (
    <>
      <PageHeader
        title="Templates"
        sub="Re-usable SMS + email templates. Variables like {{first_name}} substitute with the recipient's data at send time."
      />
      <SegmentedControl<Kind>
        aria-label="Template type"
        value={kind}
        onChange={setKind}
        options={[
          { value: "sms", label: "SMS", icon: MessageCircle },
          { value: "email", label: "Email", icon: Mail },
        ]}
        className="mt-5"
      />
      <TemplatesList key={kind} kind={kind} />
    </>
  );
}

function TemplatesList({ kind }: { kind: Kind }) {
  const config = KINDS[kind];
  const { data, reload, state } = useSettingsData(config.list);
  const [editing, setEditing] = useState<Template | "new" | null>(null);

  async function remove({ id, name }: Template) {
    const isSure = await confirmDelete({
      title: `Delete template "${name}"?`,
      body: config.deleteText,
    });
    if (!isSure) return;
    try {
      await config.remove(id);
      toastDeleted(`Deleted "${name}".`, { kind: "message_templates", id }, reload);
      reload();
    } catch {
      toast.error("Failed to delete template.");
    }
  }

  return (
    <>
      <div className="mt-5 mb-3 flex items-center gap-3">
        <Button variant="accent" onClick={() => setEditing("new")}>
          New template
        </Button>
        {data && data.length > 0 && (
          <span className="text-muted">{countOf(data.length, "template")}</span>
        )}
      </div>
      {state}
      {data?.length === 0 && (
        <EmptyState
          icon={FileText}
          variant="plain"
          title={config.emptyTitle}
          hint={config.emptyHint}
        />
      )}
      {data && data.length > 0 && (
        <ul className="rounded-lg border border-line">
          {data.map((template) => (
            <li
              key={template.id}
              className="group flex min-h-14 items-center gap-1 border-line border-t pr-3 first:border-t-0 hover:bg-quiet"
            >
              <button
                type="button"
                onClick={() => setEditing(template)}
                className="flex min-w-0 flex-1 items-center gap-4 py-2 pl-5 text-left"
              >
                <span className="min-w-0 flex-1">
                  <span className="flex items-center gap-2">
                    <span className="truncate font-medium">{template.name}</span>
                    <StatusPill tone={kind === "sms" ? "accent" : "neutral"}>
                      {config.badge}
                    </StatusPill>
                  </span>
                  <span className="block truncate text-muted">
                    {kind === "sms" ? template.body : template.subject}
                  </span>
                </span>
                <span className="text-muted text-small">{formatDateText(template.updated_at)}</span>
              </button>
              <RowTool icon={Pencil} label="Edit" onClick={() => setEditing(template)} />
              <RowTool icon={Trash2} label="Delete" onClick={() => remove(template)} />
            </li>
          ))}
        </ul>
      )}
      {editing && (
        <TemplateEditor
          kind={kind}
          template={editing === "new" ? null : editing}
          onClose={() => setEditing(null)}
          onSaved={() => {
            setEditing(null);
            reload();
          }}
          onDelete={(template) => {
            setEditing(null);
            remove(template);
          }}
        />
      )}
    </>
  );
}
