/** What other areas add to a record's page, drawn for one record. */
import type { ReactNode } from "react";
import {
  type PageRecord,
  type RecordPart,
  type RecordPartProps,
  type RecordParts,
  recordPartsFor,
} from "../../stores/record-parts.ts";
import { useLoaded } from "../../ui/on-demand.ts";
import { useLoad } from "../../ui/use-load.ts";
import type { RecordTab } from "./body.tsx";

interface JoinedParts {
  tabs: RecordTab[];
  actions: ReactNode;
  figures: ReactNode;
}

const NONE: JoinedParts = { tabs: [], actions: null, figures: null };

/** `version` changes whenever the page has read its record again. */
export function useJoinedParts(
  record: PageRecord | null,
  version: unknown,
  onChanged: () => void,
): JoinedParts {
  const parts = record && recordPartsFor(record.kind);
  const counts = useLoad(
    async () => new Map(await Promise.all((parts?.tabs ?? []).map((tab) => countOf(tab, record)))),
    [version],
    { keep: true },
  );
  if (!record || !parts) return NONE;
  const draw = (Part: RecordPart | undefined, key?: string) =>
    Part && <Part key={key} record={record} onChanged={onChanged} />;
  return {
    tabs: parts.tabs.map(({ Panel, Action, ...tab }) => ({
      ...tab,
      count: counts.state === "loaded" ? counts.value.get(tab.id) : undefined,
      panel: draw(Panel),
      action: draw(Action),
    })),
    actions: <Actions actions={parts.actions} record={record} onChanged={onChanged} />,
    figures: parts.figures.map(({ id, Figure }) => draw(Figure, id)),
  };
}

interface ActionsProps extends RecordPartProps {
  actions: RecordParts["actions"];
}

/** All at once: none is to move away under the pointer. */
function Actions({ actions, ...about }: ActionsProps) {
  const areThere = useLoaded(actions.map(({ Button }) => Button));
  return areThere && actions.map(({ id, Button }) => <Button key={id} {...about} />);
}

type Counted = { id: string; count?: (record: PageRecord) => Promise<number> };

/** A count that can't be had is not shown. */
async function countOf({ id, count }: Counted, record: PageRecord | null) {
  const value = record && (await count?.(record).catch(() => undefined));
  return [id, value ?? undefined] as const;
}
