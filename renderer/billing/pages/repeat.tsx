import { Fragment, useState } from "react";
import { Link } from "react-router";
import type { Invoice, InvoiceSchedule } from "../../../domain/api/billing/invoices.ts";
import type { Actions } from "../../records/page/use-actions.ts";
import { CardAction, SideCard } from "../../ui/card.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { LABELS, ScheduleForm, WorkedTime } from "./repeat-form.tsx";

interface RepeatProps {
  invoice: Invoice;
  /**
   * Null if it could not be loaded. Then it can't be changed either, because that would overwrite the stored schedule.
   */
  repeat: {
    schedule: InvoiceSchedule | null;
    /** Set if the schedule belongs to another invoice, and has made this one. */
    first: Invoice | null;
  } | null;
  actions: Actions;
  onRetry: () => void;
}

export function Repeat({ invoice, repeat, actions, onRetry }: RepeatProps) {
  const [isOpen, setOpen] = useState(false);
  const { schedule = null, first = null } = repeat ?? {};
  if (schedule && first) {
    return (
      <SideCard title="Repeat">
        <OtherRepeats invoice={invoice} />
        <Summary invoice={first} schedule={{ ...schedule, last_invoice_id: null }} />
        <p className="mt-1">
          Change or stop this on{" "}
          <Link to={`/invoices/${first.id}`} className="font-medium underline">
            {first.number ?? "the first draft"}
          </Link>
          .
        </p>
      </SideCard>
    );
  }
  return (
    <SideCard
      title="Repeat"
      action={
        repeat &&
        !isOpen && (
          <CardAction onClick={() => setOpen(true)}>{schedule ? "Change" : "Set up"}</CardAction>
        )
      }
    >
      {!repeat && (
        <FailureLine onRetry={onRetry}>Couldn't load whether this invoice repeats.</FailureLine>
      )}
      {(schedule || isOpen) && <OtherRepeats invoice={invoice} />}
      {repeat && isOpen && (
        <ScheduleForm
          invoice={invoice}
          schedule={schedule}
          actions={actions}
          onClose={() => setOpen(false)}
        />
      )}
      {repeat && !isOpen && <Summary invoice={invoice} schedule={schedule} />}
    </SideCard>
  );
}

const MAX_NAMED = 3;

/** After a price rise, the former invoice may still repeat. Some customers have two plans, so the user has to decide. */
function OtherRepeats({ invoice: { other_repeats = [] } }: { invoice: Invoice }) {
  if (other_repeats.length === 0) return null;
  const named = other_repeats.slice(0, MAX_NAMED);
  const moreCount = other_repeats.length - named.length;
  const isOne = other_repeats.length === 1;
  return (
    <p className="mb-2 text-warning">
      {named.map(({ id, number }, at) => (
        <Fragment key={id}>
          {at > 0 && (at === other_repeats.length - 1 ? " and " : ", ")}
          <Link to={`/invoices/${id}`} className="font-medium underline">
            {number ?? (at > 0 ? "a draft" : "A draft")}
          </Link>
        </Fragment>
      ))}
      {moreCount > 0 && ` and ${moreCount} more`}
      {isOne ? " repeats" : " repeat"} for this customer, too. If one replaces{" "}
      {isOne ? "the other" : "another"}, stop the old one.
    </p>
  );
}

function Summary({ invoice, schedule }: { invoice: Invoice; schedule: InvoiceSchedule | null }) {
  if (!schedule) {
    return (
      <p className="text-second">
        Bill this customer the same invoice every week, month, quarter or year.
      </p>
    );
  }
  const { frequency, next_run_date, end_date, auto_send, last_error, last_invoice_id } = schedule;
  return (
    <div className="flex flex-col items-start gap-1">
      <p>
        {LABELS[frequency]}, next on <b className="font-semibold">{next_run_date}</b>
        {end_date && `, until ${end_date}`}.
      </p>
      <p className="text-second text-small">
        {auto_send
          ? "Issued and emailed to the customer automatically."
          : "Made as a draft for you to check and send."}
      </p>
      <WorkedTime invoice={invoice} />
      {last_error && <p className="text-danger text-small">{last_error}</p>}
      {last_invoice_id && (
        <Link to={`/invoices/${last_invoice_id}`} className="font-medium hover:underline">
          Last invoice made
        </Link>
      )}
    </div>
  );
}
