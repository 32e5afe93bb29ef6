/** Lists of numbers or addresses that must not get messages: the form to add some, and the table. */
import { useVirtualizer } from "@tanstack/react-virtual";
import { type FormEvent, type ReactNode, useRef, useState } from "react";
import { toast } from "sonner";
import { PrimaryButton } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FormNotice } from "../../ui/form.tsx";
import { TextArea } from "../../ui/input.tsx";
import { useAdding } from "../form/use-adding.ts";

interface AddToListProps {
  label: string;
  placeholder: string;
  /** Separates the entries. */
  separator: RegExp;
  add: (entries: string[]) => Promise<{ invalid: string[]; message: string }>;
  onAdded: () => void;
  /** The text before invalid entries. */
  invalidLabel: string;
  failed: string;
  count: ReactNode;
  children?: ReactNode;
}

export function AddToList(props: AddToListProps) {
  const { label, placeholder, separator, add, onAdded, invalidLabel, failed, count, children } =
    props;
  const form = useAdding({ text: "" }, (sent, now) => ({ text: `${sent.text}\n${now.text}` }));
  const { text } = form.values;
  const [invalid, setInvalid] = useState<readonly string[]>([]);
  const entries = text.split(separator).flatMap((entry) => entry.trim() || []);

  function submit(event: FormEvent) {
    event.preventDefault();
    setInvalid([]);
    void form.add(async () => {
      try {
        const reply = await add(entries);
        setInvalid((others) => [...others, ...reply.invalid]);
        if (reply.invalid.length > 0) toast.error(reply.message);
        else toast.success(reply.message);
        onAdded();
        return true;
      } catch (failure) {
        toast.error(cleanErrorMessage(failure, failed));
        return false;
      }
    });
  }
  return (
    <form onSubmit={submit} className="flex flex-col gap-3">
      <TextArea
        rows={3}
        aria-label={label}
        placeholder={placeholder}
        value={text}
        onChange={(event) => form.set({ text: event.target.value })}
      />
      <div className="flex flex-wrap items-center gap-4">
        <PrimaryButton
          loading={form.isAdding}
          loadingLabel="Adding…"
          disabled={entries.length === 0}
        >
          Add to list
        </PrimaryButton>
        {children}
        <span className="ml-auto text-muted text-small">{count}</span>
      </div>
      {invalid.length > 0 && (
        <FormNotice tone="danger">
          {invalidLabel} {invalid.join(", ")}
        </FormNotice>
      )}
    </form>
  );
}

interface BlockedTableProps<Item> {
  columns: readonly string[];
  items: readonly Item[];
  keyOf: (item: Item) => string;
  /** The cells of the columns, and a last one with the button that removes the item. */
  cellsOf: (item: Item) => readonly ReactNode[];
}

const ROW_HEIGHT = 40;

/** Renders only the visible rows, because imported lists can have thousands. */
export function BlockedTable<Item>(props: BlockedTableProps<Item>) {
  const { columns, items, keyOf, cellsOf } = props;
  const frame = useRef<HTMLDivElement>(null);
  const lines = useVirtualizer({
    count: items.length,
    getScrollElement: () => frame.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: 6,
  });
  const drawn = lines.getVirtualItems();
  const above = drawn[0]?.start ?? 0;
  const below = lines.getTotalSize() - (drawn.at(-1)?.end ?? 0);
  return (
    <div ref={frame} className="mt-4 max-h-120 overflow-auto">
      <table className="w-full min-w-100 table-fixed text-left">
        <thead className="sticky top-0 bg-sheet">
          <tr className="text-second text-small shadow-[inset_0_-1px_var(--line)]">
            {columns.map((column) => (
              <th key={column} className="h-8 pr-4 font-medium nth-2:w-1/5">
                {column}
              </th>
            ))}
            <th className="w-20">
              <span className="sr-only">Remove</span>
            </th>
          </tr>
        </thead>
        <tbody>
          <tr style={{ height: above }} />
          {drawn.map(({ index }) => {
            const item = items[index] as Item;
            return (
              <tr
                key={keyOf(item)}
                style={{ height: ROW_HEIGHT }}
                className="shadow-[inset_0_-1px_var(--line)] hover:bg-quiet"
              >
                {cellsOf(item).map((cell, index) => (
                  <td
                    key={index}
                    title={typeof cell === "string" ? cell : undefined}
                    className="truncate pr-4 last:pr-0 last:text-right"
                  >
                    {cell}
                  </td>
                ))}
              </tr>
            );
          })}
          <tr style={{ height: below }} />
        </tbody>
      </table>
    </div>
  );
}
