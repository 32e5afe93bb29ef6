import { Clock } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import type { TimeEntry, TimeLine } from "../../../domain/api/time.ts";
import { timeEntries } from "../../api/time-entries.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { countOf } from "../../ui/counts.ts";
import { formatDateText } from "../../ui/dates.ts";
import {
  formatDurationShort,
  formatHoursDecimal,
  LONG_TIME_ENTRY_SECONDS,
  LONG_TIME_ENTRY_WARNING,
} from "../../ui/durations.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { Modal } from "../../ui/modal.tsx";
import { useLoad } from "../../ui/use-load.ts";
import type { BilledRecord, EditorLine } from "./values.ts";

/** Leaves room for other lines, because an invoice can have 1,000. */
const MAX_ENTRIES = 500;

interface UnbilledTimeDialogProps {
  customer: BilledRecord;
  currency: string;
  /** Entries that are already on the invoice. */
  exclude: readonly string[];
  onClose: () => void;
  onAdd: (lines: Partial<EditorLine>[]) => void;
}

export function UnbilledTimeDialog(props: UnbilledTimeDialogProps) {
  const { customer, currency, exclude, onClose, onAdd } = props;
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set());
  const [isAdding, setAdding] = useState(false);
  const hasSameCurrency = (entry: TimeEntry) => !entry.currency || entry.currency === currency;
  const load = useLoad(async () => {
    const { entries } = await timeEntries.list({
      [`${customer.kind}_id`]: customer.id,
      status: "unbilled",
      limit: MAX_ENTRIES,
    });
    // The earliest comes first, as customers read an invoice.
    const offered = entries.filter(({ id }) => !exclude.includes(id)).reverse();
    const preselected = offered.filter(
      (entry) => hasSameCurrency(entry) && entry.duration_sec <= LONG_TIME_ENTRY_SECONDS,
    );
    setChosen(new Set(preselected.map(({ id }) => id)));
    return offered;
  }, [customer.id]);
  const entries = load.state === "loaded" ? load.value : [];
  const chosenEntries = entries.filter(({ id }) => chosen.has(id));
  const unpriced = chosenEntries.filter((entry) => !hasSameCurrency(entry) || !entry.rate).length;
  const seconds = chosenEntries.reduce((sum, { duration_sec }) => sum + duration_sec, 0);

  function toggle(id: string) {
    const next = new Set(chosen);
    if (!next.delete(id)) next.add(id);
    setChosen(next);
  }
  async function add() {
    setAdding(true);
    let lines: TimeLine[];
    try {
      lines = await timeEntries.lines(
        chosenEntries.map(({ id }) => id),
        currency,
      );
    } catch (failure) {
      toast.error(cleanErrorMessage(failure), {
        description: "The hours were added as they are, without rounding.",
      });
      lines = chosenEntries.map((entry) => exactLine(entry, currency));
    }
    onAdd(
      lines.map(({ time_entry_id, unit_price, description, ...line }) => ({
        ...line,
        description: description ?? "",
        price: unit_price === null ? "" : null,
        timeEntry: time_entry_id,
        timeRate: unit_price === null ? undefined : { currency, price: unit_price },
      })),
    );
    onClose();
  }

  return (
    <Modal
      open
      size="wide"
      icon={Clock}
      title="Add unbilled time"
      subtitle="One line per entry, hours as the quantity."
      onClose={onClose}
      footer={
        <>
          <SecondaryButton onClick={onClose}>Cancel</SecondaryButton>
          <PrimaryButton
            type="button"
            disabled={chosenEntries.length === 0}
            loading={isAdding}
            loadingLabel="Adding…"
            onClick={add}
          >
            {chosenEntries.length === 0
              ? "Add time"
              : `Add ${countOf(chosenEntries.length, "entry", "entries")} · ${formatDurationShort(seconds)}`}
          </PrimaryButton>
        </>
      }
    >
      {load.state === "loading" && <p className="text-muted">Loading…</p>}
      {load.state === "failed" && (
        <p role="alert" className="text-danger">
          Couldn't load unbilled time: {load.error}
        </p>
      )}
      {load.state === "loaded" && entries.length === 0 && (
        <p className="text-second">
          No unbilled time for this customer. Time logged against them, or against one of their
          deals, shows up here once it is stopped and marked billable.
        </p>
      )}
      {entries.length > 0 && (
        <ul className="max-h-[50vh] overflow-y-auto rounded-lg border border-line">
          {entries.map((entry) => (
            <li
              key={entry.id}
              className="border-line border-t px-3 first:border-t-0 hover:bg-quiet"
            >
              <Checkbox
                checked={chosen.has(entry.id)}
                onChange={() => toggle(entry.id)}
                label={<Entry entry={entry} currency={currency} />}
                className="w-full py-2 [&>span:last-child]:flex-1"
              />
            </li>
          ))}
        </ul>
      )}
      {load.state === "loaded" && entries.length + exclude.length >= MAX_ENTRIES && (
        <p className="mt-3 text-second text-small">
          These are the latest {MAX_ENTRIES}. Add the others once these are saved.
        </p>
      )}
      {unpriced > 0 && (
        <p className="mt-3 text-small text-warning">
          {unpriced === 1 ? "One line" : countOf(unpriced, "line")} will be added without a price
          (no rate, or a rate in another currency). Type the {currency} price on each before saving.
        </p>
      )}
    </Modal>
  );
}

function Entry({ entry, currency }: { entry: TimeEntry; currency: string }) {
  const isOther = entry.currency && entry.currency !== currency;
  const about = [
    formatDateText(entry.started_at),
    entry.deal_title,
    entry.rate ? `${entry.currency} ${entry.rate}/h` : "no rate set",
    isOther && `in ${entry.currency}, this invoice is ${currency}: you set the ${currency} price`,
  ];
  return (
    <span className="flex gap-3">
      <span className="min-w-0 flex-1">
        <span className="block font-medium">{entry.description || "No description"}</span>
        <span className="block text-muted text-small">{about.filter(Boolean).join(" · ")}</span>
        {entry.duration_sec > LONG_TIME_ENTRY_SECONDS && (
          <span className="block text-small text-warning">{LONG_TIME_ENTRY_WARNING}</span>
        )}
      </span>
      <span className="font-semibold">{formatDurationShort(entry.duration_sec)}</span>
    </span>
  );
}

/** Used if the service can't make the line. Doesn't round the hours. */
const exactLine = (entry: TimeEntry, currency: string): TimeLine => ({
  time_entry_id: entry.id,
  name: entry.description?.trim() || "Time",
  description: [
    formatDateText(entry.started_at),
    formatDurationShort(entry.duration_sec),
    entry.deal_title,
  ]
    .filter(Boolean)
    .join(" · "),
  quantity: formatHoursDecimal(entry.duration_sec),
  unit_price: entry.currency === currency ? entry.rate : null,
});
