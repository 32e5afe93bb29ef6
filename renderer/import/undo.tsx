import { format } from "date-fns";
import { toast } from "sonner";
import type { KeptRecords } from "../../domain/api/import.ts";
import { apiClient } from "../api/client.ts";
import { SecondaryButton } from "../ui/button.tsx";
import { confirm } from "../ui/confirm.ts";
import { countOf } from "../ui/counts.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { useLoad } from "../ui/use-load.ts";

/** Returns whether the import was undone. */
export async function undoImport(id: string, name?: string): Promise<boolean> {
  // Without an answer from the service, the question is asked without its warnings.
  const warnings = await apiClient.import.undoWarnings(id).catch(() => []);
  const isSure = await confirm({
    title: name ? `Undo "${name}"?` : "Undo this import?",
    body: [
      "What it changed is put back where nobody has changed it since. What it brought is deleted, and can be restored from Settings → Recently deleted for 30 days. What a later import has, too, stays.",
      ...warnings,
    ].join("\n\n"),
    confirmLabel: "Undo import",
  });
  if (!isSure) return false;
  try {
    const kept = await apiClient.import.undo(id);
    const description = kept.map(whyKept).join(" ");
    toast.success("Import undone.", description ? { description, duration: 15_000 } : {});
    return true;
  } catch (failure) {
    toast.error(cleanErrorMessage(failure, "Could not undo it."));
    return false;
  }
}

const whyKept = ({ name, count }: KeptRecords): string =>
  `${countOf(count, "record")} stayed, because the later import "${name}" has ${count === 1 ? "it" : "them"}, too.`;

export function RecentImports({ onUndone }: { onUndone?: () => void }) {
  const recent = useLoad(() => apiClient.import.batches(), []);
  if (recent.state !== "loaded" || recent.value.length === 0) return null;
  return (
    <section className="w-full">
      <h3 className="mb-2 font-semibold">Recent imports and changes</h3>
      <ul className="flex max-h-44 flex-col gap-1 overflow-y-auto">
        {recent.value.map(({ id, name, created_at }) => (
          <li key={id} className="flex items-center gap-3">
            <span className="min-w-0 flex-1 truncate">
              {name}{" "}
              <span className="text-muted text-small">{format(created_at, "MMM d, HH:mm")}</span>
            </span>
            <SecondaryButton
              size="sm"
              onClick={async () => {
                if (!(await undoImport(id, name))) return;
                recent.reload();
                onUndone?.();
              }}
            >
              Undo
            </SecondaryButton>
          </li>
        ))}
      </ul>
    </section>
  );
}
