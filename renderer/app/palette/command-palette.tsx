/** The command palette (Ctrl+K): searches commands, records and settings. */
import { Search } from "lucide-react";
import { Dialog } from "radix-ui";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { useNavigate } from "react-router";
import { useAppearanceStore } from "../../stores/appearance.ts";
import { createForSubject } from "../../stores/create.ts";
import { useRootStore } from "../../stores/window.ts";
import { classes } from "../../ui/classes.ts";
import { useFocusReturn } from "../../ui/focus.ts";
import { useFirstChoice } from "../../ui/use-first-choice.ts";
import { type PaletteEntry, paletteEntries } from "./entries.ts";
import { useRecordSearch } from "./use-record-search.ts";

export function CommandPalette() {
  const open = useRootStore((state) => state.paletteOpen);
  const navigate = useNavigate();
  const close = () => useRootStore.setState({ paletteOpen: false });
  const run = ({ action }: PaletteEntry) => {
    close();
    if ("open" in action) navigate(action.open);
    else if ("create" in action) createForSubject(action.create);
    else useAppearanceStore.getState().toggleTheme();
  };
  return (
    <Dialog.Root open={open} onOpenChange={close}>
      <Dialog.Portal>
        <Dialog.Overlay className="layer-palette fixed inset-0 animate-fade bg-black/30" />
        <PaletteWindow onChoose={run} />
      </Dialog.Portal>
    </Dialog.Root>
  );
}

type OnChoose = (entry: PaletteEntry) => void;

function PaletteWindow({ onChoose }: { onChoose: OnChoose }) {
  const returnFocus = useFocusReturn();
  return (
    <Dialog.Content
      aria-modal="true"
      aria-describedby={undefined}
      onCloseAutoFocus={returnFocus}
      className="layer-palette fixed inset-x-0 top-[14vh] mx-auto flex max-h-[80vh] w-[min(580px,92vw)] animate-dialog flex-col overflow-hidden rounded-lg bg-float shadow-dialog outline-none"
    >
      <Dialog.Title className="sr-only">Search</Dialog.Title>
      <SearchPanel onChoose={onChoose} />
    </Dialog.Content>
  );
}

const LIST_ID = "palette-entries";
const SECTION_CLASS = "px-2 pt-2 pb-1 font-medium text-muted text-small";
const optionId = (index: number) => `palette-entry-${index}`;

function SearchPanel({ onChoose }: { onChoose: OnChoose }) {
  const [query, setQuery] = useState("");
  const [selected, setSelected] = useState(0);
  const { result, searching } = useRecordSearch(query);
  const entries = paletteEntries(query, result, searching);
  const selectedIndex = Math.min(selected, entries.length - 1);

  const chooseFirst = useFirstChoice(searching, () => entries[0] && onChoose(entries[0]));

  const change = (text: string) => {
    setQuery(text);
    setSelected(0);
    chooseFirst(false);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const chosen = entries[selectedIndex];
    // While the search is under way, better matches may come before the first record.
    const isSure = !searching || selected > 0 || chosen?.isCommand;
    if (event.nativeEvent.isComposing) return;
    if (event.key === "ArrowDown") setSelected(Math.min(selectedIndex + 1, entries.length - 1));
    else if (event.key === "ArrowUp") setSelected(Math.max(selectedIndex - 1, 0));
    else if (event.key !== "Enter" || event.repeat) return;
    else if (chosen && isSure) onChoose(chosen);
    else chooseFirst(true);
    event.preventDefault();
  };

  return (
    <>
      <div className="flex h-12 shrink-0 items-center gap-2.5 border-line border-b px-4">
        <Search size={16} className="text-muted" />
        <input
          type="text"
          role="combobox"
          aria-label="Search or jump to"
          aria-expanded={entries.length > 0}
          aria-controls={LIST_ID}
          aria-activedescendant={entries.length > 0 ? optionId(selectedIndex) : undefined}
          placeholder="Search or jump to…"
          value={query}
          onChange={(event) => change(event.target.value)}
          onKeyDown={onKeyDown}
          className="h-full min-w-0 flex-1 bg-transparent text-[15px] outline-none"
        />
      </div>
      <div className="max-h-95 overflow-y-auto p-1">
        <div id={LIST_ID} role="listbox" aria-label="Results">
          {[...Map.groupBy(entries.entries(), ([, { section }]) => section)].map(
            ([section, members]) => (
              // biome-ignore lint/a11y/useSemanticElements: options stand in groups of this role
              <div key={section} role="group" aria-label={section}>
                <div aria-hidden="true" className={SECTION_CLASS}>
                  {section}
                </div>
                {members.map(([index, entry]) => (
                  <Option
                    key={`${entry.kind}-${entry.id}`}
                    entry={entry}
                    index={index}
                    selected={index === selectedIndex}
                    onPoint={() => setSelected(index)}
                    onChoose={() => onChoose(entry)}
                  />
                ))}
              </div>
            ),
          )}
        </div>
        {result.incomplete && <SearchFailure hasEntries={entries.length > 0} />}
        {/* Screen readers only read a text that appears in an existing status element. */}
        <div role="status">
          {entries.length === 0 && !result.incomplete && !searching && (
            <p className="px-2 py-6 text-center text-second">No matches for "{query}"</p>
          )}
        </div>
      </div>
      <div className="flex shrink-0 gap-4 border-line border-t px-4 py-2 text-muted text-small">
        <span>↑↓ navigate</span>
        <span>↵ select</span>
        <span>esc close</span>
        <span className="ml-auto">Local search</span>
      </div>
    </>
  );
}

interface OptionProps {
  entry: PaletteEntry;
  index: number;
  selected: boolean;
  onPoint: () => void;
  onChoose: () => void;
}

function Option({ entry, index, selected, onPoint, onChoose }: OptionProps) {
  const row = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (selected) row.current?.scrollIntoView({ block: "nearest" });
  }, [selected]);
  const { icon: Icon, label, note } = entry;
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the field above has the focus and answers the keys
    <div
      ref={row}
      id={optionId(index)}
      role="option"
      tabIndex={-1}
      aria-selected={selected}
      onPointerMove={onPoint}
      onClick={onChoose}
      className={classes(
        "flex h-8 cursor-pointer items-center gap-2.5 rounded-md px-2",
        selected && "bg-fill",
      )}
    >
      <Icon size={14} className="text-second" />
      <span className="min-w-0 flex-1 truncate">{label}</span>
      {note && <span className="max-w-[40%] truncate text-muted text-small">{note}</span>}
    </div>
  );
}

function SearchFailure({ hasEntries }: { hasEntries: boolean }) {
  return (
    <p role="alert" className="px-2 py-3 text-danger">
      Couldn't search all your records{hasEntries && ", so some matches may be missing"}. Type it
      again to retry.
    </p>
  );
}
