import { termsDayOptions } from "../../domain/invoices.ts";

export const termsName = (days: number) => (days === 0 ? "Due on receipt" : `Net ${days}`);

/** `current` is the present value. It is offered even if it isn't a common one. */
export const TermsOptions = ({ current }: { current: number | null | undefined }) =>
  termsDayOptions(current).map((days) => (
    <option key={days} value={days}>
      {termsName(days)}
    </option>
  ));
