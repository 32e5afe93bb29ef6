import { Pencil, Pin, Trash2 } from "lucide-react";
import { type FormEvent, useState } from "react";
import { toast } from "sonner";
import type { TagRecord } from "../../../domain/api/tags.ts";
import { apiClient } from "../../api/client.ts";
import { confirmDelete } from "../../records/confirm-delete.ts";
import { useAdding } from "../../records/form/use-adding.ts";
import { type SaveFields, useFields } from "../../records/form/use-fields.ts";
import { PrimaryButton } from "../../ui/button.tsx";
import { countOf } from "../../ui/counts.ts";
import { TextInput } from "../../ui/input.tsx";
import { SettingsSection } from "../../ui/page.tsx";
import { TagChip, TagColourPicker } from "../../ui/tag-chip.tsx";
import { DEFAULT_TAG_COLOR, findTagByName, normalizeTagColor } from "../../ui/tags.ts";
import { RowForm, RowFormButtons } from "../row-form.tsx";
import { RowTool, SettingsListRow, SortableList, withNewOrder } from "../sortable-list.tsx";
import { type Change, useSettingsData } from "../use-settings-data.tsx";

interface Usage {
  contact_count: number;
  deal_count: number;
}

const NO_USAGE: Usage = { contact_count: 0, deal_count: 0 };

type UsedTag = TagRecord & { usage: Usage };

export function TagsSettings() {
  const { data, change, state } = useSettingsData(async () => {
    const [tags, usage] = await Promise.all([apiClient.tags.list(), apiClient.tags.usage()]);
    const usageById = new Map(usage.map((counts) => [counts.id, counts]));
    return tags.map((tag) => ({ ...tag, usage: usageById.get(tag.id) ?? NO_USAGE }));
  });
  const [editing, setEditing] = useState<string | null>(null);
  const list: readonly UsedTag[] = data ?? [];
  const pinned = list.filter((tag) => tag.is_pinned).sort((a, b) => a.position - b.position);
  const unpinned = list
    .filter((tag) => !tag.is_pinned)
    .sort((a, b) => a.name.localeCompare(b.name));

  async function remove({ id, name, usage }: UsedTag) {
    const { contact_count: contacts, deal_count: deals } = usage;
    const uses = [contacts && countOf(contacts, "contact"), deals && countOf(deals, "deal")];
    const parts = uses.filter(Boolean).join(" and ");
    const isSure = await confirmDelete({
      title: `Delete tag "${name}"?`,
      body:
        parts &&
        `This tag is in use by ${parts}. Deleting will untag those records. This cannot be undone.`,
      deleting: { kind: "tags", ids: [id] },
    });
    if (!isSure) return;
    await change(() => apiClient.tags.delete(id), {
      done: `Deleted tag "${name}".`,
      deletes: { kind: "tags", id },
      failed: "Failed to delete tag.",
    });
  }

  const row = (tag: UsedTag) => {
    if (tag.id === editing) {
      return (
        <TagEditForm
          tag={tag}
          onClose={() => setEditing(null)}
          onSave={(save) =>
            change(() => save((fields) => apiClient.tags.update(tag.id, fields)), {
              done: "Tag updated.",
              failed: "Failed to update tag.",
            })
          }
        />
      );
    }
    const isPinned = tag.is_pinned === 1;
    return (
      <SettingsListRow
        count={`${countOf(tag.usage.contact_count, "contact")} · ${countOf(tag.usage.deal_count, "deal")}`}
        tools={
          <>
            <RowTool
              icon={Pin}
              label={isPinned ? "Unpin (hide from filter chips)" : "Pin (show as filter chip)"}
              onClick={() =>
                change(() => apiClient.tags.setPinned(tag.id, !isPinned), {
                  failed: "Failed to update pin.",
                })
              }
              activeClass={isPinned && "text-accent-ink!"}
            />
            <RowTool icon={Pencil} label="Rename" onClick={() => setEditing(tag.id)} />
            <RowTool icon={Trash2} label="Delete" onClick={() => remove(tag)} />
          </>
        }
      >
        <TagChip tag={tag} />
      </SettingsListRow>
    );
  };

  return (
    <SettingsSection
      title="Tags"
      sub="Pinned tags appear as filter chips on the Contacts list. Drag the handles to reorder — the order here is the order shown on Contacts. Unpinned tags live in the chip row's dropdown."
    >
      <NewTagForm tags={list} onCreate={change} />
      {state ?? (
        <>
          <TagGroupHeading count={pinned.length}>Pinned · shown as chips</TagGroupHeading>
          {pinned.length === 0 ? (
            <p className="text-muted">
              No pinned tags. Pin tags below to show them as filter chips.
            </p>
          ) : (
            <SortableList
              items={pinned}
              onReorder={(ids) =>
                change(() => apiClient.tags.reorder(ids), {
                  failed: "Reorder failed.",
                  applyNow: (tags) => withNewOrder(tags, ids),
                })
              }
            >
              {row}
            </SortableList>
          )}
          <TagGroupHeading count={unpinned.length}>Unpinned · in dropdown only</TagGroupHeading>
          {unpinned.length === 0 ? (
            <p className="text-muted">No unpinned tags.</p>
          ) : (
            <SortableList items={unpinned}>{row}</SortableList>
          )}
        </>
      )}
    </SettingsSection>
  );
}

const TagGroupHeading = ({ children, count }: { children: string; count: number }) => (
  <h3 className="mt-5 mb-2 font-medium text-second text-small">
    {children} <span className="text-muted">{count}</span>
  </h3>
);

interface NewTagFormProps {
  tags: readonly TagRecord[];
  onCreate: Change<UsedTag[]>;
}

function NewTagForm({ tags, onCreate }: NewTagFormProps) {
  const { values, set, add, isAdding } = useAdding({ name: "", color: DEFAULT_TAG_COLOR });
  const { name, color } = values;

  function create(event: FormEvent) {
    event.preventDefault();
    const itemName = name.trim();
    if (!itemName) return;
    const existing = findTagByName(tags, name);
    if (existing) {
      toast.error(`A tag named "${existing.name}" already exists.`);
      return;
    }
    void add(() =>
      onCreate(() => apiClient.tags.create({ name: itemName, color }), {
        done: "Tag created.",
        failed: "Failed to create tag.",
        itemName,
      }),
    );
  }

  return (
    <form onSubmit={create} className="flex flex-wrap items-center gap-3">
      <TextInput
        name="new-tag-name"
        aria-label="New tag name"
        autoComplete="off"
        placeholder="New tag name…"
        value={name}
        onChange={({ target }) => set({ name: target.value })}
        className="min-w-48 flex-1 max-lg:basis-full"
      />
      <TagColourPicker value={color} onChange={(next) => set({ color: next })} />
      <PrimaryButton disabled={!name.trim()} loading={isAdding}>
        Add tag
      </PrimaryButton>
    </form>
  );
}

interface TagEditFormProps {
  tag: TagRecord;
  onClose: () => void;
  onSave: (save: SaveFields<{ name: string; color: string }>) => Promise<boolean>;
}

function TagEditForm({ tag, onClose, onSave }: TagEditFormProps) {
  const { values, set, save } = useFields({ name: tag.name, color: tag.color });
  const { name, color } = values;
  return (
    <RowForm onSubmit={() => name.trim() !== "" && onSave(save)} onClose={onClose}>
      <TextInput
        autoFocus
        aria-label="Name"
        value={name}
        onChange={({ target }) => set({ name: target.value })}
        className="min-w-40 flex-1"
      />
      <TagColourPicker
        value={normalizeTagColor(color)}
        onChange={(next) => set({ color: next })}
        size={14}
      />
      <RowFormButtons disabled={!name.trim()} onCancel={onClose} />
    </RowForm>
  );
}
