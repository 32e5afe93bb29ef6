/** Exports records to a file that the user chooses. */
import { toast } from "sonner";
import { apiClient } from "../api/client.ts";
import { countOf } from "../ui/counts.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";

const NOUNS = {
  contact: ["contact", "contacts"],
  company: ["company", "companies"],
  deal: ["deal", "deals"],
} as const;

/** Exports all records of the kind if `ids` is empty. Shows nothing if the user cancels. */
export async function exportRecords(
  format: "csv" | "pdf",
  kind: keyof typeof NOUNS,
  ids: string[],
): Promise<void> {
  const [noun, nouns] = NOUNS[kind];
  try {
    const path =
      format === "csv"
        ? await apiClient.export.csv(nouns, ids)
        : await apiClient.pdf.exportBulk(kind, ids);
    const file = path?.split(/[\\/]/).at(-1);
    if (file) toast(`Exported ${countOf(ids.length, noun, nouns)} to ${file}.`);
  } catch (failure) {
    toast.error(`${format.toUpperCase()} export failed.`, {
      description: cleanErrorMessage(failure),
    });
  }
}
