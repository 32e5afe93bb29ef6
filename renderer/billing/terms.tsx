/** Payment terms, by the names that a choice of them shows. */
import { termsDayOptions } from "../../domain/invoices.ts";

export const termsName = (days: number) => (days === 0 ? "Due on receipt" : `Net ${days}`);

/** `own` are those that stood there before, common or not. */
export const TermsOptions = ({ own }: { own: number | null | undefined }) =>
  termsDayOptions(own).map((days) => (
    <option key={days} value={days}>
      {termsName(days)}
    </option>
  ));
