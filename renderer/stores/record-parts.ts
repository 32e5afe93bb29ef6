/**
 * Tabs, buttons and figures that areas add to the pages of contacts and companies, and to the drawer of a deal.
 * `app/record-parts.ts` sets the table when the window opens.
 */
import type { ComponentType } from "react";
import type { Company } from "../../domain/api/companies.ts";
import type { Contact } from "../../domain/api/contacts.ts";
import type { Deal } from "../../domain/api/deals.ts";
import type { IconType, TileColour } from "../ui/icon.tsx";
import type { OnDemand } from "../ui/on-demand.ts";

/** The record of the page. */
export type PageRecord =
  | { kind: "contact"; contact: Contact }
  | { kind: "company"; company: Company }
  | { kind: "deal"; deal: Deal };

export interface RecordPartProps {
  record: PageRecord;
  /** Call after saving something that the page shows. */
  onChanged: () => void;
}

export type RecordPart = ComponentType<RecordPartProps>;

interface Part {
  id: string;
  /** The kinds of page that show it. */
  on: readonly PageRecord["kind"][];
}

/** Shown as a section in the drawer of a deal. */
interface PartTab extends Part {
  label: string;
  icon: IconType;
  tile: TileColour;
  /** Sorts the tabs together with those of the page itself. */
  order: number;
  count?: (record: PageRecord) => Promise<number>;
  Panel: RecordPart;
  /** A button beside the tabs, while this tab is open. */
  Action?: RecordPart;
}

/** An action for selected contacts. */
export interface SelectionAction {
  id: string;
  label: string;
  icon: IconType;
  Dialog: ComponentType<{ contactIds: readonly string[]; onClose: () => void }>;
}

export interface RecordParts {
  tabs: readonly PartTab[];
  /** Buttons in the header, from left to right. */
  actions: readonly (Part & { Button: OnDemand<RecordPartProps> })[];
  /** Shown beside the page's own figures. */
  figures: readonly (Part & { Figure: RecordPart })[];
  /** For the list of contacts. */
  selection: readonly SelectionAction[];
}

let parts: RecordParts = { tabs: [], actions: [], figures: [], selection: [] };

export const setRecordParts = (table: RecordParts): void => {
  parts = table;
};

export const selectionActions = (): readonly SelectionAction[] => parts.selection;

export function recordPartsFor(kind: PageRecord["kind"]): Omit<RecordParts, "selection"> {
  const belongs = ({ on }: Part) => on.includes(kind);
  return {
    tabs: parts.tabs.filter(belongs),
    actions: parts.actions.filter(belongs),
    figures: parts.figures.filter(belongs),
  };
}
