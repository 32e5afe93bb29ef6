/** Filters the agenda by chip, search text and conditions, and groups it. */
import { useMemo, useState } from "react";
import { matcherFor } from "../../records/filter/match.ts";
import type { RecordFilter } from "../../records/filter/model.ts";
import { useFilterFields } from "../../records/filter/use-filter-fields.ts";
import { localDateKey, startOfDateKey } from "../../tasks/index.ts";
import { searchFor } from "../../ui/search.ts";
import { type AgendaChip, agendaGroups, matchesChip } from "./groups.ts";
import { useAgenda } from "./use-agenda.ts";

export function useAgendaView(now: Date) {
  const [chip, setChip] = useState<AgendaChip>("open");
  const [text, setText] = useState("");
  const [filter, setFilter] = useState<RecordFilter>({});
  const filterFields = useFilterFields("task");
  const agenda = useAgenda(chip, now);
  const today = localDateKey(now);
  // Undefined without conditions, so that the list isn't filtered again when the fields arrive.
  const fields = filter.conditions && filterFields.fields;

  const groups = useMemo(() => {
    const matches = fields ? matcherFor(filter, fields) : () => true;
    const matchesText = searchFor(text);
    const midnight = startOfDateKey(today);
    const shown = agenda.tasks.filter(
      (task) =>
        matchesChip(chip, task, midnight) && matchesText([task.title, task.notes]) && matches(task),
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
    rows,
    /** The days that have a group, as `YYYY-MM-DD`. */
    days,
    ...{ chip, setChip, text, setText, filter, setFilter, filterFields },
  };
}
