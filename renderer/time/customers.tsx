import { Link } from "react-router";
import type { TimeSummary, WorkedTime } from "../../domain/api/time.ts";
import { formatMinor, toMinorPreview } from "../../domain/money.ts";
import { formatDurationShort } from "../ui/durations.ts";

type Customer = TimeSummary["customers"][number];

export const Customers = ({ customers }: { customers: readonly Customer[] }) => (
  <section className="w-75 shrink-0 rounded-lg border border-line px-4 pb-1 max-lg:w-full">
    <h2 className="flex h-10 items-center font-semibold">By customer</h2>
    {customers.length === 0 && <p className="pb-3 text-muted">Nothing in this period.</p>}
    <ul>
      {customers.map((customer) => (
        <li key={customer.key} className="border-line border-t py-2">
          <div className="flex gap-3">
            <Name customer={customer} />
            <span className="font-semibold">{formatDurationShort(customer.total_sec)}</span>
          </div>
          {customer.unbilled_sec > 0 && (
            <div className="text-second text-small">
              {[
                `${formatDurationShort(customer.unbilled_sec)} unbilled`,
                moneyText(customer.unbilled_amount),
              ]
                .filter(Boolean)
                .join(" · ")}
            </div>
          )}
        </li>
      ))}
    </ul>
  </section>
);

function Name({ customer }: { customer: Customer }) {
  const { name, company_id, contact_id } = customer;
  const look = "min-w-0 flex-1 truncate font-medium";
  const page =
    (company_id && `/companies/${company_id}`) || (contact_id && `/contacts/${contact_id}`);
  if (!page) return <span className={look}>{name}</span>;
  return (
    <Link to={page} className={`${look} hover:underline`}>
      {name}
    </Link>
  );
}

/** "CAD 1,170.00 · USD 45.00". */
export const moneyText = (amounts: WorkedTime["unbilled_amount"]): string =>
  amounts
    .map(({ currency, amount }) => {
      const minor = toMinorPreview(amount, currency) ?? 0;
      return `${currency} ${formatMinor(minor, currency)}`;
    })
    .join(" · ");
