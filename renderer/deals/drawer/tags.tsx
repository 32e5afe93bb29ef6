/** The tags of a deal, followed by its stage and company. */
import { toast } from "sonner";
import type { Deal } from "../../../domain/api/deals.ts";
import type { RecordTag } from "../../../domain/api/tags.ts";
import { apiClient } from "../../api/client.ts";
import { ContactStatusBadge } from "../../records/list/cells.tsx";
import { TagRow } from "../../records/tag-row.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { QuietPill } from "../../ui/pill.tsx";
import type { DealChange } from "../use-pipeline-deals.ts";

interface DealTagsProps {
  deal: Deal;
  onUpdate: (change: DealChange) => void;
  onStored: () => void;
}

export function DealTags({ deal, onUpdate, onStored }: DealTagsProps) {
  const { id, tags, stage_name, stage_color, company_name } = deal;

  async function change(next: RecordTag[]) {
    onUpdate({ id, tags: next });
    try {
      await apiClient.deals.changeTags(id, tags, next);
      onStored();
    } catch (failure) {
      onUpdate({ id, tags });
      toast.error(cleanErrorMessage(failure, "Could not save tags"));
    }
  }

  return (
    <div className="flex flex-wrap items-center gap-1.5">
      <TagRow tags={tags} onChange={change} />
      <span className="mx-1 h-4 border-edge border-l" />
      {stage_name && <ContactStatusBadge pill status={{ name: stage_name, color: stage_color }} />}
      {company_name && <QuietPill>{company_name}</QuietPill>}
    </div>
  );
}
