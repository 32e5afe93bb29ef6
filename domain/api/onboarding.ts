export interface SetupChecklistItem {
  key: string;
  title: string;
  detail: string;
  href: string;
  /** The service has found that the step is done. */
  done: boolean;
  /** The user has ticked the step. */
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
  /** Null if there is no number yet. Older services don't send this. */
  calls?: boolean | null;
  email: boolean;
  invoicing: boolean;
  /** Null if the service can't connect calendars. */
  calendar: boolean | null;
}

export interface SetupChecklist {
  items: SetupChecklistItem[];
  remaining: number;
  complete: boolean;
  /** Missing when the service could not be reached. */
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
  /** Whether the user's text names a known trade. */
  matched: boolean;
  stages: TemplateStage[];
}

/** How many example contacts remain that the user hasn't changed or used. */
export interface ExampleDataReply {
  seeded: number;
}

export interface ExampleDataRemovedReply {
  removed: number;
}
