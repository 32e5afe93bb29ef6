/** An entry in a day of the month view. */
import type { ShownTask } from "../../records/projected-task.ts";
import { Chip, ChipStart, RepeatMark } from "../chip.tsx";

interface MonthChipProps {
  task: ShownTask;
  onSelect: (task: ShownTask) => void;
}

export const MONTH_CHIP_CLASS =
  "flex h-5 w-full items-center gap-0.75 overflow-hidden whitespace-nowrap pr-1 pl-1.75 text-small";

export const MonthChip = ({ task, onSelect }: MonthChipProps) => (
  <span className="@container/chip block">
    <Chip task={task} onSelect={onSelect} className={MONTH_CHIP_CLASS}>
      <MonthChipFace task={task} />
    </Chip>
  </span>
);

export const MonthChipFace = ({ task }: { task: ShownTask }) => (
  <>
    <RepeatMark task={task} />
    <span className="@max-[100px]/chip:hidden shrink-0 empty:hidden">
      <ChipStart task={task} />
    </span>
    <strong className="truncate">{task.title}</strong>
  </>
);
