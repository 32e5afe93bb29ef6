/** An entry in a day of the month view. */
import type { ShownTask } from "../../records/projected-task.ts";
import { Chip, ChipStart, RepeatMark } from "../chip.tsx";
import { goesOnFrom } from "../places.ts";

interface MonthChipProps {
  task: ShownTask;
  /** On which it stands. */
  day: string;
  onSelect: (task: ShownTask) => void;
}

export const MONTH_CHIP_CLASS =
  "flex h-5 w-full items-center gap-0.75 overflow-hidden whitespace-nowrap pr-1 pl-1.75 text-small";

export const MonthChip = ({ task, day, onSelect }: MonthChipProps) => (
  <span className="@container/chip block">
    <Chip task={task} day={day} onSelect={onSelect} className={MONTH_CHIP_CLASS}>
      <MonthChipFace task={task} day={day} />
    </Chip>
  </span>
);

export const MonthChipFace = ({ task, day }: { task: ShownTask; day?: string }) => (
  <>
    <RepeatMark task={task} />
    {/* On all days alike: the first column is wider than the others. */}
    <span className="@max-[760px]/month:hidden shrink-0 empty:hidden">
      {!(day && goesOnFrom(task, day)) && <ChipStart task={task} />}
    </span>
    <strong className="truncate">{task.title}</strong>
  </>
);
