import { MoreButton } from "../../records/list/more.tsx";
import { ListFooter } from "../../records/list/page-frame.tsx";
import { countOf } from "../../ui/counts.ts";
import type { useCampaigns } from "./use-campaigns.ts";

interface CampaignsFooterProps {
  noun: string;
  list: ReturnType<typeof useCampaigns>;
}

export const CampaignsFooter = ({ noun, list }: CampaignsFooterProps) =>
  (list.rows.length > 0 || list.hasMore) && (
    <ListFooter
      label={
        <>
          {list.hasMore && "The first "}
          {countOf(list.rows.length, noun)}
          {list.hasMore && <MoreButton of={list} />}
        </>
      }
    />
  );
