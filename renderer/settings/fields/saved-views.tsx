import { Lightbulb, Pencil, Trash2 } from "lucide-react";
import { useState } from "react";
import type { ListedView } from "../../../bridge/contract/tags.ts";
import type { Change } from "../../../domain/changes.ts";
import { apiClient } from "../../api/client.ts";
import { confirmDelete } from "../../records/confirm-delete.ts";
import { parseViewFilter } from "../../records/list/saved-views.ts";
import { useAppStore } from "../../stores/app.ts";
import { countOf } from "../../ui/counts.ts";
import { Callout, SettingsSection } from "../../ui/page.tsx";
import { tagChipStyle } from "../../ui/tags.ts";
import { RowTool, SettingsListRow, SortableList, withNewOrder } from "../sortable-list.tsx";
import { useSettingsData } from "../use-settings-data.tsx";
import { DEFAULT_VIEW_COLOR, EditViewDialog } from "./edit-view-dialog.tsx";

const NO_COLOR = "#A8A29E";

const LISTS: Record<string, string> = {
  contact: "Contacts",
  company: "Companies",
  deal: "Deals",
  task: "Tasks",
};

/** If the view has no colour, also saves the preselected one, unless a colleague has chosen a colour meanwhile. */
async function updateView(
  { id, color }: ListedView,
  fields: Change<Partial<Pick<ListedView, "name" | "color">>>,
): Promise<unknown> {
  const stored = await apiClient.savedViews.update(id, fields);
  if (color || fields.color) return stored;
  const first = { color: DEFAULT_VIEW_COLOR, before: { color: null } };
  return apiClient.savedViews.update(id, first).catch(() => stored);
}

export function SavedViewsSettings() {
  const { data, change, state } = useSettingsData(() => apiClient.savedViews.list());
  const [editing, setEditing] = useState<ListedView | null>(null);
  const views = (data ?? []).toSorted((a, b) => a.position - b.position);
  /** Also refreshes the views that the contacts list shows. */
  const thenRefreshLists = async <Reply,>(work: Promise<Reply>): Promise<Reply> => {
    const reply = await work;
    void useAppStore.getState().refreshSavedViews();
    return reply;
  };

  async function remove({ id, name }: ListedView) {
    const isSure = await confirmDelete({
      title: `Delete saved view "${name}"?`,
      body: "The underlying data is not affected — only the saved filter is removed.",
    });
    if (!isSure) return;
    await change(() => thenRefreshLists(apiClient.savedViews.delete(id)), {
      done: "View deleted.",
      deletes: { kind: "saved_views", id },
      failed: "Failed to delete view.",
    });
  }

  return (
    <SettingsSection
      title="Saved views"
      sub="Saved filter combinations shown as quick-access items above their lists. Drag to reorder."
    >
      <HowTo />
      {state ??
        (views.length === 0 ? (
          <div className="rounded-lg border border-line px-6 py-8 text-center">
            <p className="font-semibold">No saved views yet.</p>
            <p className="mt-1 text-second">
              Save a view from the Contacts filter bar by applying a tag filter and clicking "Save
              view".
            </p>
          </div>
        ) : (
          <SortableList
            items={views}
            onReorder={(ids) =>
              change(
                () =>
                  thenRefreshLists(
                    Promise.all(
                      ids.map((id, i) =>
                        apiClient.savedViews.update(id, { position: i + 1, before: {} }),
                      ),
                    ),
                  ),
                { failed: "Reorder failed.", applyNow: (all) => withNewOrder(all, ids) },
              )
            }
          >
            {(view) => (
              <SettingsListRow
                count={isTagOnly(view) && countOf(view.count, "match", "matches")}
                tools={
                  <>
                    <RowTool icon={Pencil} label="Edit" onClick={() => setEditing(view)} />
                    <RowTool icon={Trash2} label="Delete" onClick={() => remove(view)} />
                  </>
                }
              >
                <span
                  style={tagChipStyle(view.color ?? NO_COLOR)}
                  className="hv-tag size-2.5 shrink-0 rounded-sm bg-(--tag)!"
                />
                <span className="truncate font-semibold">{view.name}</span>
                <span className="text-muted text-small">{LISTS[view.entity]}</span>
                <span className="truncate font-mono text-muted text-small">
                  {filterSummary(view)}
                </span>
              </SettingsListRow>
            )}
          </SortableList>
        ))}
      {editing && (
        <EditViewDialog
          view={editing}
          onClose={() => setEditing(null)}
          onSave={(save) =>
            change(() => thenRefreshLists(save((fields) => updateView(editing, fields))), {
              done: "View updated.",
              failed: "Failed to save view.",
            })
          }
        />
      )}
    </SettingsSection>
  );
}

const HowTo = () => (
  <div className="mb-4">
    <Callout
      icon={Lightbulb}
      tone="info"
      title="How to create a saved view"
      body={
        <p className="[&_em]:font-medium [&_em]:text-ink [&_em]:not-italic">
          Saved views capture a filter you use often. To create one: open <em>Contacts</em>,{" "}
          <em>Companies</em>, or <em>Deals</em> → apply a filter → click <em>"Save view"</em> in the
          filterbar. It will appear there and in this list, where you can rename, recolor, reorder,
          or delete it.
        </p>
      }
    />
  </div>
);

function filterSummary(view: ListedView): string {
  try {
    JSON.parse(view.filter_json);
  } catch {
    return "(invalid)";
  }
  const { tagName } = parseViewFilter(view);
  if (tagName) return `tag = ${tagName}`;
  return hasOtherFilters(view) ? "" : "(no filter)";
}

/** Only the matches of these views are counted, because the others need the whole list. */
const isTagOnly = (view: ListedView) =>
  parseViewFilter(view).tagName !== undefined && !hasOtherFilters(view);

/** True if the view filters by a search text, a status or conditions. */
function hasOtherFilters(view: ListedView): boolean {
  const { query, status = "all", conditions } = parseViewFilter(view);
  return query.trim() !== "" || status !== "all" || conditions !== undefined;
}
