import { Building2, Handshake, UsersRound } from "lucide-react";
import { useState } from "react";
import type { CustomField } from "../../../bridge/contract/tags.ts";
import type { FieldEntity } from "../../../domain/api/tags.ts";
import { findRenamedChoices } from "../../../domain/choices.ts";
import { apiClient } from "../../api/client.ts";
import { confirmDelete } from "../../records/confirm-delete.ts";
import { fieldOptions } from "../../records/filter/model.ts";
import type { IconType } from "../../ui/icon.tsx";
import { SettingsSection } from "../../ui/page.tsx";
import { SortableList, withNewOrder } from "../sortable-list.tsx";
import { type Change, useSettingsData } from "../use-settings-data.tsx";
import { CustomFieldRow } from "./custom-field-row.tsx";
import { NewCustomFieldForm } from "./new-custom-field-form.tsx";
import { askToUpdateRecords } from "./renamed-choices.ts";

const GROUPS: [entity: FieldEntity, name: string, icon: IconType][] = [
  ["contact", "Contact fields", UsersRound],
  ["company", "Company fields", Building2],
  ["deal", "Deal fields", Handshake],
];

export function CustomFieldsSettings() {
  const { data, change, state } = useSettingsData(apiClient.customFields.listAll);
  const [editing, setEditing] = useState<string | null>(null);
  return (
    <SettingsSection
      title="Custom fields"
      sub="Add your own fields to contacts, companies, and deals. Stored alongside the built-in fields and visible on detail pages."
    >
      {state ??
        GROUPS.map(([entity, name, icon]) => (
          <CustomFieldGroup
            key={entity}
            entity={entity}
            name={name}
            icon={icon}
            fields={(data ?? [])
              .filter((field) => field.entity === entity)
              .sort((a, b) => a.position - b.position)}
            editing={editing}
            onEdit={setEditing}
            change={change}
          />
        ))}
    </SettingsSection>
  );
}

interface CustomFieldGroupProps {
  entity: FieldEntity;
  name: string;
  icon: IconType;
  fields: readonly CustomField[];
  editing: string | null;
  onEdit: (id: string | null) => void;
  change: Change<CustomField[]>;
}

function CustomFieldGroup(props: CustomFieldGroupProps) {
  const { entity, name, icon: Icon, fields, editing, onEdit, change } = props;

  async function remove({ id, label }: CustomField) {
    const isSure = await confirmDelete({
      title: `Delete custom field "${label}"?`,
      body: `This also clears the field's values from every ${entity}. This cannot be undone.`,
      deleting: { kind: "custom_fields", ids: [id] },
    });
    if (!isSure) return;
    await change(() => apiClient.customFields.delete(id), {
      done: `Deleted "${label}".`,
      deletes: { kind: "custom_fields", id },
      failed: "Failed to delete field.",
    });
  }

  return (
    <section aria-label={name} className="mt-7 first-of-type:mt-0">
      <h3 className="mb-2 flex items-center gap-2 font-semibold">
        <Icon size={14} className="text-second" />
        {name} <span className="font-normal text-muted">{fields.length}</span>
      </h3>
      <NewCustomFieldForm
        entity={entity}
        onCreate={(field) =>
          change(() => apiClient.customFields.create(field), {
            done: "Field added.",
            failed: "Failed to add field.",
            itemName: field.label,
          })
        }
      />
      {fields.length === 0 ? (
        <p className="mt-3 text-muted">
          No custom fields yet. These are the things your business tracks that a generic CRM would
          not think of — renewal date, licence number, preferred contact time. They show on the
          record, and import and export with everything else.
        </p>
      ) : (
        <div className="mt-3">
          <SortableList
            items={fields}
            onReorder={(ids) =>
              change(() => apiClient.customFields.reorder(ids), {
                failed: "Reorder failed.",
                applyNow: (all) => withNewOrder(all, ids),
              })
            }
          >
            {(field) => (
              <CustomFieldRow
                field={field}
                isEdited={field.id === editing}
                onEdit={() => onEdit(field.id)}
                onClose={() => onEdit(null)}
                onDelete={() => remove(field)}
                onSave={async (save, options) => {
                  const renamed = findRenamedChoices(fieldOptions(field), options);
                  const follows = await askToUpdateRecords(field, renamed);
                  return change(
                    () =>
                      save((fields) => apiClient.customFields.update(field.id, fields, follows)),
                    { done: "Field updated.", failed: "Failed to update field." },
                  );
                }}
              />
            )}
          </SortableList>
        </div>
      )}
    </section>
  );
}
