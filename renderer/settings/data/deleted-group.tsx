import type { DeletedRecord } from "../../../domain/api/records.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { classes } from "../../ui/classes.ts";
import { formatDateText } from "../../ui/dates.ts";
import { formatPhone } from "../../ui/phone.ts";

const GROUP_EDGE =
  "relative before:absolute before:inset-y-0 before:left-0 before:w-[3px] before:bg-edge";

interface DeletedGroupProps {
  rows: DeletedRecord[];
  showsDetail: boolean;
  selected: ReadonlySet<string>;
  busy: boolean;
  onSelect: (selected: ReadonlySet<string>) => void;
  onRestore: (id: string) => void;
  onRestoreAll: (stamp: string) => void;
}

export function DeletedGroup(props: DeletedGroupProps) {
  const { rows, showsDetail, selected, busy, onSelect, onRestore, onRestoreAll } = props;
  const stamp = rows[0]?.deleted_at ?? "";
  const isGroup = rows.length > 1;
  return (
    <div className={classes("divide-y divide-line", isGroup && GROUP_EDGE)}>
      {isGroup && (
        <div className="flex flex-wrap items-center justify-between gap-x-4 gap-y-2 bg-quiet px-4 py-2">
          <span className="font-medium text-second text-small">
            Deleted together {formatDateText(stamp, "MMM d, yyyy h:mm a")}
          </span>
          <SecondaryButton size="sm" disabled={busy} onClick={() => onRestoreAll(stamp)}>
            Restore all from this delete
          </SecondaryButton>
        </div>
      )}
      {rows.map(({ id, name, detail, deleted_at }) => (
        <div key={id} className="flex items-center gap-3 px-4 py-2">
          <Checkbox
            aria-label={`Select ${name}`}
            checked={selected.has(id)}
            onChange={(checked) => {
              const others = [...selected].filter((selectedId) => selectedId !== id);
              onSelect(new Set(checked ? [...others, id] : others));
            }}
          />
          <div className="min-w-0 flex-1">
            <p className="truncate font-semibold">{formatPhone(name)}</p>
            <p className="truncate text-muted text-small">
              Deleted {formatDateText(deleted_at)}
              {showsDetail && detail && ` · ${formatPhone(detail)}`}
            </p>
          </div>
          <SecondaryButton
            size="sm"
            aria-label={`Restore ${name}`}
            disabled={busy}
            onClick={() => onRestore(id)}
          >
            Restore
          </SecondaryButton>
        </div>
      ))}
    </div>
  );
}
