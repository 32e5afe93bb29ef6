/** Numbers or addresses that no message may go to: how they are added, and their table. */
import { type FormEvent, type ReactNode, useState } from "react";
import { toast } from "sonner";
import { PrimaryButton } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FormNotice } from "../../ui/form.tsx";
import { TextArea } from "../../ui/input.tsx";

interface AddToListProps {
  label: string;
  placeholder: string;
  /** Parts what was typed or pasted into entries. */
  between: RegExp;
  add: (entries: string[]) => Promise<{ invalid: string[]; message: string }>;
  onAdded: () => void;
  /** Before those that could not be read. */
  refused: string;
  failed: string;
  /** How many there are. */
  count: ReactNode;
  children?: ReactNode;
}

export function AddToList(props: AddToListProps) {
  const { label, placeholder, between, add, onAdded, refused, failed, count, children } = props;
  const [text, setText] = useState("");
  const [invalid, setInvalid] = useState<readonly string[]>([]);
  const [isAdding, setAdding] = useState(false);
  const entries = text.split(between).flatMap((entry) => entry.trim() || []);

  async function submit(event: FormEvent) {
    event.preventDefault();
    setAdding(true);
    setInvalid([]);
    try {
      const reply = await add(entries);
      setInvalid(reply.invalid);
      if (reply.invalid.length > 0) toast.error(reply.message);
      else toast.success(reply.message);
      setText("");
      onAdded();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, failed));
    } finally {
      setAdding(false);
    }
  }
  return (
    <form onSubmit={submit} className="flex flex-col gap-3">
      <TextArea
        rows={3}
        aria-label={label}
        placeholder={placeholder}
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      <div className="flex flex-wrap items-center gap-4">
        <PrimaryButton loading={isAdding} loadingLabel="Adding…" disabled={entries.length === 0}>
          Add to list
        </PrimaryButton>
        {children}
        <span className="ml-auto text-muted text-small">{count}</span>
      </div>
      {invalid.length > 0 && (
        <FormNotice tone="danger">
          {refused} {invalid.join(", ")}
        </FormNotice>
      )}
    </form>
  );
}

interface BlockedTableProps {
  columns: readonly string[];
  rows: readonly { key: string; cells: readonly ReactNode[] }[];
}

export const BlockedTable = ({ columns, rows }: BlockedTableProps) => (
  <div className="mt-4 overflow-x-auto">
    <table className="w-full text-left">
      <thead>
        <tr className="border-line border-b text-second text-small">
          {columns.map((column) => (
            <th key={column} className="h-8 pr-4 font-medium">
              {column}
            </th>
          ))}
          <th>
            <span className="sr-only">Remove</span>
          </th>
        </tr>
      </thead>
      <tbody>
        {rows.map(({ key, cells }) => (
          <tr key={key} className="border-line border-b hover:bg-quiet">
            {cells.map((cell, index) => (
              <td key={index} className="h-10 pr-4 last:pr-0 last:text-right">
                {cell}
              </td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  </div>
);
