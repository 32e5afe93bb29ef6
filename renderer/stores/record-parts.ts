/**
 * What areas add to the pages of contacts and companies and to the drawer of a deal: tabs, buttons and figures. The table stands in
 * `app/record-parts.ts`, above all areas, and is handed down when the window opens.
 */
import type { ComponentType } from "react";
import type { Company } from "../../domain/api/companies.ts";
import type { Contact } from "../../domain/api/contacts.ts";
import type { Deal } from "../../domain/api/deals.ts";
import type { IconType, TileColour } from "../ui/icon.tsx";
import type { OnDemand } from "../ui/on-demand.ts";

/** Whose page it is. */
export type PageRecord =
  | { kind: "contact"; contact: Contact }
  | { kind: "company"; company: Company }
  | { kind: "deal"; deal: Deal };

export interface RecordPartProps {
  record: PageRecord;
  /** After something was stored that the page shows. */
  onChanged: () => void;
}

export type RecordPart = ComponentType<RecordPartProps>;

interface Joined {
  id: string;
  /** On which kinds of page. */
  on: readonly PageRecord["kind"][];
}

/** In the drawer of a deal it is a section. */
interface JoinedTab extends Joined {
  label: string;
  icon: IconType;
  tile: TileColour;
  /** The tabs of the page itself have 10 to 80. */
  place: number;
  count?: (record: PageRecord) => Promise<number>;
  Panel: RecordPart;
  /** The button at the end of the strip while the tab is open. */
  Action?: RecordPart;
}

/** What can be done with many contacts at once. */
export interface SelectionAction {
  id: string;
  label: string;
  icon: IconType;
  Dialog: ComponentType<{ contactIds: readonly string[]; onClose: () => void }>;
}

export interface RecordParts {
  tabs: readonly JoinedTab[];
  /** Buttons of the head, from left to right. */
  actions: readonly (Joined & { Button: OnDemand<RecordPartProps> })[];
  /** Beside the figures of the page itself. */
  figures: readonly (Joined & { Figure: RecordPart })[];
  /** In the list of contacts. */
  selection: readonly SelectionAction[];
}

let parts: RecordParts = { tabs: [], actions: [], figures: [], selection: [] };

export const setRecordParts = (table: RecordParts): void => {
  parts = table;
};

export const selectionActions = (): readonly SelectionAction[] => parts.selection;

export function recordPartsFor(kind: PageRecord["kind"]): Omit<RecordParts, "selection"> {
  const belongs = ({ on }: Joined) => on.includes(kind);
  return {
    tabs: parts.tabs.filter(belongs),
    actions: parts.actions.filter(belongs),
    figures: parts.figures.filter(belongs),
  };
}
