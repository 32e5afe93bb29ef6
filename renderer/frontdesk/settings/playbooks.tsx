/** Lists the playbooks. Each is a script for one kind of call that the receptionist makes. */
import { Pencil, Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import type { IlvyPlaybook } from "../../../domain/api/frontdesk.ts";
import { apiClient } from "../../api/client.ts";
import { confirmDelete } from "../../records/confirm-delete.ts";
import { RowTool, SettingsListRow, SortableList, useSettingsData } from "../../settings/index.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { SettingsSection } from "../../ui/page.tsx";
import { PlaybookDialog } from "./playbook-dialog.tsx";

export function Playbooks() {
  const { data, change, reload, state } = useSettingsData(() => apiClient.ilvy.listPlaybooks());
  const [open, setOpen] = useState<IlvyPlaybook | "new" | null>(null);

  async function remove({ id, key, name }: IlvyPlaybook) {
    const sure = await confirmDelete({
      title: `Delete “${name}”?`,
      body: "Calls that followed it stay.",
    });
    if (!sure) return;
    await change(() => apiClient.ilvy.deletePlaybook(key), {
      done: `Deleted “${name}”.`,
      deletes: { kind: "playbooks", id },
      failed: "Delete failed",
    });
  }
  return (
    <SettingsSection
      title="Playbooks"
      sub="What Ilvy says when she calls somebody for you: what the call is for, and what she asks."
    >
      {state}
      {data && data.length > 0 && (
        <SortableList items={data}>
          {(playbook) => (
            <SettingsListRow
              tools={
                <>
                  <RowTool icon={Pencil} label="Edit" onClick={() => setOpen(playbook)} />
                  <RowTool icon={Trash2} label="Delete" onClick={() => remove(playbook)} />
                </>
              }
            >
              <span className="shrink-0 font-medium">{playbook.name}</span>
              <span className="truncate text-second">{playbook.call_goal}</span>
            </SettingsListRow>
          )}
        </SortableList>
      )}
      <SecondaryButton icon={Plus} className="mt-3" onClick={() => setOpen("new")}>
        New playbook
      </SecondaryButton>
      {open && (
        <PlaybookDialog
          playbook={open === "new" ? null : open}
          takenKeys={(data ?? []).map(({ key }) => key)}
          onSaved={reload}
          onClose={() => setOpen(null)}
        />
      )}
    </SettingsSection>
  );
}
