/** What of the agenda shows: its groups, as far as chip, search and conditions leave them. */
import { useMemo, useState } from "react";
import { matcherFor } from "../../records/filter/match.ts";
import type { RecordFilter } from "../../records/filter/model.ts";
import { useFilterFields } from "../../records/filter/use-filter-fields.ts";
import { localDateKey, startOfKey } from "../../tasks/index.ts";
import { searchFor } from "../../ui/search.ts";
import { type AgendaChip, agendaGroups, belongsTo } from "./groups.ts";
import { useAgenda } from "./use-agenda.ts";

export function useAgendaView(now: Date) {
  const [chip, setChip] = useState<AgendaChip>("open");
  const [text, setText] = useState("");
  const [filter, setFilter] = useState<RecordFilter>({});
  const filterFields = useFilterFields("task");
  const agenda = useAgenda(chip, now);
  const today = localDateKey(now);
  // Fields that load late change nothing while nothing asks for them.
  const fields = filter.conditions && filterFields.fields;

  const groups = useMemo(() => {
    const matches = fields ? matcherFor(filter, fields) : () => true;
    const isSought = searchFor(text);
    const midnight = startOfKey(today);
    const shown = agenda.tasks.filter(
      (task) =>
        belongsTo(chip, task, midnight) && isSought([task.title, task.notes]) && matches(task),
    );
    return agendaGroups(shown, chip, midnight);
  }, [agenda.tasks, chip, text, filter, fields, today]);
  const rows = useMemo(() => groups.flatMap(({ tasks }) => tasks), [groups]);
  const days = useMemo(
    () => new Set(groups.flatMap(({ key, isDay }) => (isDay ? key : []))),
    [groups],
  );

  return {
    agenda,
    groups,
    /** The entries of all groups. */
    rows,
    /** The days that have a group, as `YYYY-MM-DD`. */
    days,
    ...{ chip, setChip, text, setText, filter, setFilter, filterFields },
  };
}
