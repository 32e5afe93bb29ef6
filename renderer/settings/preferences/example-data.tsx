import { useState } from "react";
import { toast } from "sonner";
import { apiClient } from "../../api/client.ts";
import { listCache } from "../../api/list-cache.ts";
import { confirmDelete } from "../../records/confirm-delete.ts";
import { PrimaryButton } from "../../ui/button.tsx";
import { countOf } from "../../ui/counts.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { useLoad } from "../../ui/use-load.ts";

export function ExampleDataCard() {
  const examples = useLoad(apiClient.onboarding.demoDataStatus, []);
  const [removing, setRemoving] = useState(false);
  const count = examples.state === "loaded" ? examples.value.seeded : 0;
  if (count === 0) return null;

  async function remove() {
    const isSure = await confirmDelete({
      title: "Remove the example data?",
      body: "Deletes the sample company, contacts, deals, task and note. Anything you have edited yourself is kept.",
      confirmLabel: "Remove",
      force: true,
    });
    if (!isSure) return;
    setRemoving(true);
    try {
      const { removed } = await apiClient.onboarding.demoDataRemove();
      for (const kind of ["contacts", "companies", "deals"] as const) listCache.invalidate(kind);
      toast.success(
        removed > 0 ? `Removed ${countOf(removed, "example record")}.` : "Nothing left to remove.",
      );
      examples.reload();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not remove example data"));
    }
    setRemoving(false);
  }

  return (
    <section
      aria-label="Example data"
      className="mt-4 flex items-center gap-4 rounded-lg border border-line bg-quiet px-4 py-3"
    >
      <div className="min-w-0 flex-1">
        <h2 className="font-semibold">Example data</h2>
        <p className="text-second">
          {countOf(count, "sample contact")} plus a company, deals, a task and a note. Anything you
          have edited is yours now and will be kept.
        </p>
      </div>
      <PrimaryButton type="button" loading={removing} loadingLabel="Removing…" onClick={remove}>
        Remove
      </PrimaryButton>
    </section>
  );
}
