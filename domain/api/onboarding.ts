/** What the desktop and the account service say to each other about the first run and the steps after it. */

export interface SetupChecklistItem {
  key: string;
  title: string;
  detail: string;
  /** The route that does the step. */
  href: string;
  /** The service found the step done. */
  done: boolean;
  /** The user ticked it. */
  checked: boolean;
  optional: boolean;
  why?: string;
  before?: string;
  steps?: string[];
  examples?: string[];
  minutes?: number;
}

export interface SetupCapabilities {
  sms: boolean;
  email: boolean;
  invoicing: boolean;
  /** Null where none can be connected. */
  calendar: boolean | null;
}

export interface SetupChecklist {
  items: SetupChecklistItem[];
  remaining: number;
  complete: boolean;
  /** Missing when the service could not be asked. */
  capabilities?: SetupCapabilities;
}

export interface RoleSuggestion {
  id: string;
  label: string;
}

export interface TemplateStage {
  name: string;
  kind: "won" | "lost" | "normal";
}

export interface RoleTemplatePreview {
  role: string;
  label: string;
  /** Whether the text named a known trade. */
  matched: boolean;
  stages: TemplateStage[];
}

/** How many example contacts are there that the user has not made use of. */
export interface ExampleDataReply {
  seeded: number;
}

export interface ExampleDataRemovedReply {
  removed: number;
}
