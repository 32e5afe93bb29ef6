/** What every card of the home screen is given. */
import type { ShownTask } from "../../records/projected-task.ts";
import type { DashboardData, DashboardPart } from "../data.ts";
import type { Day } from "../day.ts";

export interface Home {
  /** Rises when everything is loaded again. */
  pass: number;
  /** The first answers are still on their way. */
  loading: boolean;
  data: DashboardData;
  /** Today's list, with what was ticked off since it was read. */
  day: Day;
  /** The same without. */
  open: Day;
  hasFailed: (part: DashboardPart) => boolean;
  toggleTaskDone: (task: ShownTask) => Promise<void>;
}

export interface CardProps {
  home: Home;
}
