import { Copy, Plus, Upload, UsersRound } from "lucide-react";
import { useEffect, useMemo, useRef, useState } from "react";
import { useNavigate } from "react-router";
import { type Contact, MAX_LISTED } from "../../../bridge/contract/contacts.ts";
import { apiClient } from "../../api/client.ts";
import { listCache } from "../../api/list-cache.ts";
import { ImportContactsWizard } from "../../import/index.ts";
import { ContactFormDialog } from "../../records/contact-form/dialog.tsx";
import { contactFullName } from "../../records/contact-name.ts";
import { deleteRecords } from "../../records/delete.ts";
import { ActiveFilterChips } from "../../records/filter/active-chips.tsx";
import { FilterBuilder } from "../../records/filter/builder.tsx";
import { useFilterFields } from "../../records/filter/use-filter-fields.ts";
import { ListPrimaryAction, ToolbarButton } from "../../records/list/buttons.tsx";
import { useColumnLayout } from "../../records/list/column-layout.ts";
import { ColumnsMenu } from "../../records/list/columns-menu.tsx";
import { ListBody } from "../../records/list/list-body.tsx";
import {
  ChipDivider,
  ListFooter,
  ListPage,
  ListPageHeader,
} from "../../records/list/page-frame.tsx";
import { useQueryAction } from "../../records/list/query-action.ts";
import { RecordTable } from "../../records/list/record-table.tsx";
import type { ViewFilter } from "../../records/list/saved-views.ts";
import { SavedViewsBar } from "../../records/list/saved-views-bar.tsx";
import { useSelection } from "../../records/list/selection.ts";
import { useViewCounts } from "../../records/list/view-counts.ts";
import { FROM_LIST } from "../../records/page/way-back.ts";
import { EmptyState } from "../../records/page-states.tsx";
import { useAppStore } from "../../stores/app.ts";
import { countOf } from "../../ui/counts.ts";
import { useLoad } from "../../ui/use-load.ts";
import { ContactNameCell, contactColumns, NAME_WIDTH } from "./columns.tsx";
import { type ContactFilter, isFiltered, statusCondition } from "./filter.ts";
import { contactRowMenu } from "./row-menu.ts";
import { ContactSelectionBar } from "./selection-bar.tsx";
import { ContactTagChips } from "./tag-chips.tsx";
import { useContactList } from "./use-contact-list.ts";

const UNFILTERED: ContactFilter = { query: "" };

const viewMatcher = ({ query, tagName }: ViewFilter) =>
  query ? null : ({ tags }: Contact) => !tagName || tags.some(({ name }) => name === tagName);

export function ContactsPage() {
  const navigate = useNavigate();
  const filterFields = useFilterFields("contact");
  const { fields, customFields } = filterFields;
  const { view, list, shown, sort, sortBy } = useContactList(fields);
  const { filter, setFilter } = view;
  const columns = useMemo(() => contactColumns(customFields), [customFields]);
  const layout = useColumnLayout("contact", columns);
  const selection = useSelection(shown, !list.isPartial);
  const allContacts = useRef<readonly Contact[]>(null);
  const hasSearch = filter.query !== "" || filter.tagName !== undefined;
  if (!hasSearch && !list.loading && !list.refreshing) allContacts.current = list.rows;
  const countFor = useViewCounts(view.views, allContacts.current, fields, viewMatcher);
  const tags = useLoad(() => apiClient.tags.list(), []);
  const isCutOff = list.rows.length >= MAX_LISTED;
  const count = useLoad(
    async () => (hasSearch || isCutOff ? apiClient.contacts.count() : null),
    [hasSearch, isCutOff],
  );
  const total = count.state === "loaded" ? count.value : null;
  const missing = isCutOff && !hasSearch ? Math.max(0, (total ?? 0) - list.rows.length) : 0;
  // A change of contacts may also have created a tag.
  useEffect(
    () =>
      listCache.onInvalidate("contacts", () => {
        allContacts.current = null;
        tags.reload();
        count.reload();
      }),
    [tags.reload, count.reload],
  );
  const [dialog, setDialog] = useState<"new" | "import" | null>(null);

  useQueryAction("import", () => setDialog("import"));
  useQueryAction("status", (status) =>
    setFilter({ ...filter, conditions: [statusCondition(status)] }),
  );
  // Clear the selection, so that nobody deletes selected contacts that the filter hides.
  useEffect(selection.clear, [filter, sort]);

  function pickTag(name: string | null) {
    const kept = view.activeId ? UNFILTERED : filter;
    view.leaveView({ ...kept, tagName: name ?? undefined }, name ? { tag: name } : {});
  }
  const showAll = () => view.leaveView(UNFILTERED);
  const open = ({ id }: Contact) => navigate(`/contacts/${id}`, FROM_LIST);
  const remove = (contact: Contact) =>
    deleteRecords("contacts", [contact.id], { name: contactFullName(contact) });

  const showsAll = shown.length === list.rows.length;
  const shownOfAll = `${shown.length.toLocaleString()} of ${list.rows.length.toLocaleString()}`;
  const footerText =
    (showsAll ? countOf(shown.length, "contact") : `Showing ${shownOfAll} contacts`) +
    (missing > 0 ? `. Search to find the ${missing.toLocaleString()} others.` : "") +
    (isCutOff && hasSearch ? ". There may be more: search for less." : "");
  const close = () => setDialog(null);
  function refresh() {
    list.reload();
    void useAppStore.getState().refreshBadges();
  }
  const newContact = () => setDialog("new");
  const importContacts = () => setDialog("import");

  return (
    <ListPage>
      <ListPageHeader
        title="Contacts"
        count={list.isPartial ? "" : showsAll ? shown.length : shownOfAll}
        isRefreshing={list.refreshing}
        search={{
          value: filter.query,
          onChange: (query) => setFilter({ ...filter, query }),
          placeholder: "Search contacts…",
        }}
        actions={
          <>
            <ToolbarButton icon={Upload} onClick={importContacts}>
              Import
            </ToolbarButton>
            <ToolbarButton icon={Copy} onClick={() => navigate("/contacts/duplicates", FROM_LIST)}>
              Duplicates
            </ToolbarButton>
            <FilterBuilder
              entity="contact"
              filterFields={filterFields}
              value={filter}
              onChange={setFilter}
            />
            <ColumnsMenu layout={layout} />
            <ListPrimaryAction data-new-action icon={Plus} onClick={newContact}>
              New contact
            </ListPrimaryAction>
          </>
        }
        chips={
          <>
            <SavedViewsBar
              allLabel="All contacts"
              allCount={total ?? allContacts.current?.length}
              views={view.views}
              countFor={countFor}
              activeId={view.activeId}
              onPick={(id) => (id ? view.pick(id) : showAll())}
              canSave={isFiltered(filter) && view.isChanged}
              onSave={view.save}
              onDeleted={view.reload}
            />
            {tags.state === "loaded" && tags.value.length > 0 && (
              <>
                <ChipDivider />
                <ContactTagChips
                  tags={tags.value}
                  active={filter.tagName ?? null}
                  onPick={pickTag}
                />
              </>
            )}
          </>
        }
      />
      {selection.ids.size > 0 ? (
        <ContactSelectionBar
          selection={selection}
          customFields={customFields}
          replacesChips={filter.conditions !== undefined}
        />
      ) : (
        <ActiveFilterChips fields={fields} value={filter} onChange={setFilter} />
      )}
      <ListBody
        noun="contacts"
        list={list}
        shown={shown.length}
        onClearFilters={showAll}
        empty={
          <NoContacts filtered={isFiltered(filter)} onNew={newContact} onImport={importContacts} />
        }
      >
        <RecordTable
          label="Contacts"
          rows={shown}
          filter={filter}
          columns={layout.visible}
          nameWidth={NAME_WIDTH}
          renderName={nameCell}
          nameOf={contactFullName}
          selection={selection}
          sortKey={sort.key}
          sortDir={sort.dir}
          onSort={sortBy}
          onRowClick={open}
          rowMenu={(row) =>
            contactRowMenu(row, { open: () => open(row), remove: () => remove(row) })
          }
          onReorderColumn={layout.reorder}
        />
      </ListBody>
      {/* Shown without a text while only the first rows are loaded, so that nothing moves later. */}
      {list.rows.length > 0 && <ListFooter label={list.isPartial ? "" : footerText} />}
      <ContactFormDialog open={dialog === "new"} onClose={close} onSaved={refresh} />
      <ImportContactsWizard open={dialog === "import"} onClose={close} onCompleted={refresh} />
    </ListPage>
  );
}

const nameCell = (contact: Contact) => <ContactNameCell contact={contact} />;

interface NoContactsProps {
  filtered: boolean;
  onNew: () => void;
  onImport: () => void;
}

const NoContacts = ({ filtered, onNew, onImport }: NoContactsProps) => (
  <EmptyState
    variant="plain"
    icon={UsersRound}
    title={filtered ? "No contacts match." : "No contacts yet."}
    hint={
      filtered
        ? "Try clearing the filters, or add someone new."
        : "Contacts are the centre of everything here — deals, invoices, texts and email all hang off them. Import a spreadsheet or your phone's contact cards, add the people you've emailed, or add one by hand."
    }
    actionLabel="New contact"
    onAction={onNew}
    secondaryLabel="Import"
    onSecondary={onImport}
  />
);
