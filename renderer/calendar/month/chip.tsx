import { guestFirstTitle, type ShownTask } from "../../records/projected-task.ts";
import { Chip, ChipStart, RepeatMark } from "../chip.tsx";
import { startedBefore } from "../slots.ts";

interface MonthChipProps {
  task: ShownTask;
  /** The day on which the chip is shown. */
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
    {/* Depends on the month's width, so that all days do the same. The first column is wider than the others. */}
    <span className="@max-[760px]/month:hidden shrink-0 empty:hidden">
      {!(day && startedBefore(task, day)) && <ChipStart task={task} />}
    </span>
    <strong className="truncate">{guestFirstTitle(task)}</strong>
  </>
);
