import { ChevronLeft, Phone } from "lucide-react";
import { useState } from "react";
import { useNavigate } from "react-router";
import type { CallRecord } from "../../../domain/api/phone/calls.ts";
import { callerName, callIcon, otherNumber } from "../../records/calls/call-words.ts";
import { useStopOnLeaving } from "../../records/calls/player.ts";
import { TranscriptDialog } from "../../records/calls/transcript.tsx";
import { ToolbarButton } from "../../records/list/buttons.tsx";
import { ListBody } from "../../records/list/list-body.tsx";
import { ListFooter, ListPage, ListPageHeader } from "../../records/list/page-frame.tsx";
import { RecordTable } from "../../records/list/record-table.tsx";
import { EmptyState } from "../../records/page-states.tsx";
import { classes } from "../../ui/classes.ts";
import { countOf } from "../../ui/counts.ts";
import { DateField } from "../../ui/date-time-field.tsx";
import { FilterChip } from "../../ui/pill.tsx";
import { useDebounced } from "../../ui/use-debounced.ts";
import { callBack } from "./call-back.ts";
import { columnsWith } from "./history-columns.tsx";
import { KindChips } from "./kind-chips.tsx";
import { type CallKind, kindFilter, useCalls } from "./use-calls.ts";

export function CallHistoryPage() {
  const navigate = useNavigate();
  const [kind, setKind] = useState<CallKind>("all");
  const [text, setText] = useState("");
  const [days, setDays] = useState({ from: "", to: "" });
  const [openCall, setOpenCall] = useState<CallRecord | null>(null);
  const [columns] = useState(() => columnsWith(setOpenCall));
  const search = useDebounced(text.trim());
  const list = useCalls({
    ...kindFilter(kind),
    ...(search && { search }),
    ...(days.from && { from: startOf(days.from) }),
    ...(days.to && { to: startOf(days.to, 1) }),
  });
  useStopOnLeaving();
  const { calls, totals, loadMore } = list;
  const isFiltered = text.trim() !== "" || days.from !== "" || days.to !== "";
  const total = totals?.total ?? 0;
  const [all, setAll] = useState<number>();
  if (kind === "all" && totals && total !== all) setAll(total);

  function clear() {
    setText("");
    setDays({ from: "", to: "" });
  }
  return (
    <ListPage>
      <ListPageHeader
        title="Call history"
        count={total}
        search={{ value: text, onChange: setText, placeholder: "Search calls…" }}
        actions={
          <ToolbarButton icon={ChevronLeft} onClick={() => navigate("/phone")}>
            Back to Phone
          </ToolbarButton>
        }
        chips={
          <>
            <KindChips kind={kind} onKind={setKind} all={all} totals={totals} />
            <span className="flex gap-3 min-[1000px]:ml-3">
              {(["from", "to"] as const).map((end) => (
                <label
                  key={end}
                  htmlFor={`calls-${end}`}
                  className="flex items-center gap-2 text-second text-small"
                >
                  {end === "from" ? "From" : "To"}
                  <DateField
                    id={`calls-${end}`}
                    value={days[end]}
                    onChange={(day) => setDays({ ...days, [end]: day })}
                    className="w-36 [&_input]:h-7"
                  />
                </label>
              ))}
            </span>
            {isFiltered && <FilterChip dashed label="Clear" onClick={clear} />}
          </>
        }
      />
      <ListBody
        noun="calls"
        list={{ ...list, rows: calls }}
        shown={calls.length}
        onClearFilters={clear}
        empty={
          <EmptyState
            variant="plain"
            className="flex-1"
            icon={Phone}
            title={isFiltered ? "No calls match." : "No calls yet."}
            hint={isFiltered ? "Nothing in this range matches." : undefined}
            secondaryLabel={isFiltered ? "Clear filters" : undefined}
            onSecondary={clear}
          />
        }
      >
        <RecordTable
          label="Calls"
          rows={calls}
          filter={`${kind} ${search} ${days.from} ${days.to}`}
          columns={columns}
          nameLabel="Who"
          nameWidth={220}
          nameOf={callerName}
          renderName={(call) => <CallerCell call={call} />}
          onNearEnd={loadMore}
        />
      </ListBody>
      {calls.length > 0 && (
        <ListFooter
          label={
            calls.length < total
              ? `Showing ${calls.length.toLocaleString()} of ${total.toLocaleString()}`
              : countOf(total, "call")
          }
        />
      )}
      {openCall && <TranscriptDialog call={openCall} onClose={() => setOpenCall(null)} />}
    </ListPage>
  );
}

/** Returns the local midnight at which the day begins, or a later day. */
function startOf(day: string, daysLater = 0): string {
  const start = new Date(`${day}T00:00`);
  start.setDate(start.getDate() + daysLater);
  return start.toISOString();
}

function CallerCell({ call }: { call: CallRecord }) {
  const navigate = useNavigate();
  const { contact_id: contactId } = call;
  const { icon: Icon, colour } = callIcon(call);
  return (
    <button
      type="button"
      title={contactId ? "Open contact" : "Call back"}
      disabled={!contactId && !otherNumber(call)}
      onClick={() => (contactId ? navigate(`/contacts/${contactId}`) : callBack(call))}
      className="inline-flex max-w-full items-center gap-2 rounded-sm align-middle not-disabled:hover:underline"
    >
      <Icon size={14} className={classes("shrink-0", colour)} />
      <span className="truncate">{callerName(call)}</span>
    </button>
  );
}
