/** The content of a paper, for the window and for printing. */
import type { Paper, PaperLine, PaperSum } from "../../../domain/paper.ts";
import { classes } from "../../ui/classes.ts";

interface PaperContentProps {
  paper: Paper;
  /** The text above the customer's name, such as "Bill to". */
  addressed: string;
  /** Whether the last date has passed. */
  isLate?: boolean;
}

export function PaperContent({ paper, addressed, isLate }: PaperContentProps) {
  const { customer, dates, lines, sums, remarks } = paper;
  const [name, ...address] = customer;
  return (
    <>
      <div className="flex justify-between gap-6">
        <div className="min-w-0">
          <div className="text-second text-small">{addressed}</div>
          <div className="text-lead [overflow-wrap:anywhere]">{name || "—"}</div>
          {address.map((line, index) => (
            <div key={index} className="text-second">
              {line}
            </div>
          ))}
        </div>
        <dl className="grid shrink-0 grid-cols-[auto_auto] content-start gap-x-2 text-right">
          {dates.map(({ label, value }, index) => {
            const isLast = index === dates.length - 1;
            return (
              <div key={label} className="contents">
                <dt className="text-second">{label}</dt>
                <dd
                  className={classes(isLast && "font-semibold", isLast && isLate && "text-danger")}
                >
                  {value || "—"}
                </dd>
              </div>
            );
          })}
        </dl>
      </div>
      <Lines lines={lines} />
      <dl className="mt-3 ml-auto w-72 max-w-full">
        {sums.map((sum) => (
          <Sum key={sum.label} {...sum} />
        ))}
      </dl>
      {remarks.map(({ title, text }) => (
        <div key={`${title} ${text}`} className="mt-5 [overflow-wrap:anywhere]">
          {title && <h2 className="font-medium text-second text-small">{title}</h2>}
          <p className={classes("whitespace-pre-line", title && "text-second")}>{text}</p>
        </div>
      ))}
    </>
  );
}

const FIGURE = "w-px whitespace-nowrap pl-6 text-right";

const Lines = ({ lines }: { lines: readonly PaperLine[] }) => (
  <table className="mt-6 w-full">
    <thead>
      <tr className="h-9 border-line border-b text-left text-second text-small *:font-medium">
        <th>Description</th>
        <th className={FIGURE}>Qty</th>
        <th className={classes(FIGURE, "min-w-24")}>Rate</th>
        <th className={classes(FIGURE, "min-w-26")}>Amount</th>
      </tr>
    </thead>
    <tbody>
      {lines.map(({ name, about, taxed, discount, quantity, rate, amount }, index) => {
        const isCharge = quantity === undefined;
        const small = [about, !isCharge && taxed, discount].filter(Boolean).join(" · ");
        return (
          <tr key={index} className="break-inside-avoid border-line border-b align-top *:py-2.5">
            <td colSpan={isCharge ? 3 : 1} className="[overflow-wrap:anywhere]">
              <div>
                {name}
                {isCharge && taxed && ` · ${taxed}`}
              </div>
              {small && <div className="whitespace-pre-line text-second text-small">{small}</div>}
            </td>
            {!isCharge && (
              <>
                <td className={FIGURE}>{quantity}</td>
                <td className={FIGURE}>{rate}</td>
              </>
            )}
            <td className={FIGURE}>{amount}</td>
          </tr>
        );
      })}
    </tbody>
  </table>
);

const Sum = ({ label, amount, weight }: PaperSum) => (
  <div
    className={classes(
      "flex justify-between gap-4 py-0.75",
      weight === "total" && "mb-1.5 border-ink border-b-2 py-2 text-heading",
      weight === "due" && "mt-1.5 border-line border-t pt-2.5 text-lead",
    )}
  >
    <dt className={classes(!weight && "text-second")}>{label}</dt>
    <dd className="whitespace-nowrap">{amount}</dd>
  </div>
);
