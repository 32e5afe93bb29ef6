import type { ShownTask } from "../../records/projected-task.ts";
import type { DashboardData, DashboardPart } from "../data.ts";
import type { Day } from "../day.ts";

export interface Home {
  /** Increases when the user presses "Try again". Cards that load their own data then load it again. */
  reloadCount: number;
  loading: boolean;
  data: DashboardData;
  /** Includes the tasks that the user has completed since loading, so that they can be reopened. */
  day: Day;
  remaining: Day;
  hasFailed: (part: DashboardPart) => boolean;
  toggleTaskDone: (task: ShownTask) => Promise<void>;
}

export interface CardProps {
  home: Home;
}
