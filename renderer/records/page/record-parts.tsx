/** Renders what other areas add to a record's page. */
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

interface RenderedParts {
  tabs: RecordTab[];
  actions: ReactNode;
  figures: ReactNode;
}

const NONE: RenderedParts = { tabs: [], actions: null, figures: null };

/** `version` must change each time the page has loaded its record again. */
export function useRecordParts(
  record: PageRecord | null,
  version: unknown,
  onChanged: () => void,
): RenderedParts {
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

/** Shows all buttons at the same time, so that none moves away from the mouse. */
function Actions({ actions, ...about }: ActionsProps) {
  const areLoaded = useLoaded(actions.map(({ Button }) => Button));
  return areLoaded && actions.map(({ id, Button }) => <Button key={id} {...about} />);
}

type Counted = { id: string; count?: (record: PageRecord) => Promise<number> };

/** If counting fails, the count isn't shown. */
async function countOf({ id, count }: Counted, record: PageRecord | null) {
  const value = record && (await count?.(record).catch(() => undefined));
  return [id, value ?? undefined] as const;
}
