import type { ContactStatusRecord } from "../../../../domain/api/deals.ts";
import { apiClient } from "../../../api/client.ts";
import { FilterChip } from "../../../ui/pill.tsx";
import { normalizeTagColor } from "../../../ui/tags.ts";
import { useLoad } from "../../../ui/use-load.ts";

interface PickerProps {
  picked: readonly string[];
  onToggle: (value: string) => void;
}

/** Picks tags by name, because audiences store their names. */
export function TagChips({ picked, onToggle }: PickerProps) {
  const load = useLoad(() => apiClient.tags.list().catch(() => []), []);
  const tags = load.state === "loaded" ? load.value : null;
  if (!tags) return <p className="text-muted">Loading tags…</p>;
  // A template may name a tag that doesn't exist yet, and an audience may name a deleted one.
  const unknown = picked.filter((name) => tags.every((tag) => tag.name !== name));
  if (tags.length + unknown.length === 0) {
    return <p className="text-muted">No tags yet. Create one in Settings → Tags.</p>;
  }
  return (
    <div className="flex flex-wrap gap-1.5">
      {tags.map(({ id, name, color }) => (
        <FilterChip
          key={id}
          edged
          label={name}
          dot={normalizeTagColor(color)}
          active={picked.includes(name)}
          onClick={() => onToggle(name)}
        />
      ))}
      {unknown.map((name) => (
        <FilterChip
          key={name}
          edged
          active
          label={name}
          title="Nobody has this tag yet"
          onClick={() => onToggle(name)}
        />
      ))}
    </div>
  );
}

/** Returns null while the statuses load. */
export function useStatuses(): readonly ContactStatusRecord[] | null {
  const load = useLoad(
    () =>
      apiClient.contactStatuses.list().then(
        ({ statuses }) => statuses,
        () => [],
      ),
    [],
  );
  return load.state === "loaded" ? load.value : null;
}

interface StatusChipPickerProps extends PickerProps {
  statuses: ReturnType<typeof useStatuses>;
}

export function StatusChipPicker({ statuses, picked, onToggle }: StatusChipPickerProps) {
  if (!statuses) return <p className="text-muted">Loading statuses…</p>;
  if (statuses.length === 0) {
    return (
      <p className="text-muted">
        No statuses yet. Add them in Settings → Fields & pipeline → Contact statuses.
      </p>
    );
  }
  return (
    <div className="flex flex-wrap gap-1.5">
      {statuses.map(({ id, name, color }) => (
        <FilterChip
          key={id}
          edged
          label={name}
          dot={color ?? "var(--muted)"}
          active={picked.includes(id)}
          onClick={() => onToggle(id)}
        />
      ))}
    </div>
  );
}
