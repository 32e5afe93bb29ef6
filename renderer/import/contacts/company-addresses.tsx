/** Asks whether companies get the addresses in the file, too. */
import type { ImportPreview } from "../../../bridge/contract/import.ts";
import { hasCompanies } from "../../../domain/import/foreign-headers.ts";
import { resolveColumnMap } from "../../../domain/import/targets.ts";
import { Checkbox } from "../../ui/choice.tsx";
import { toImportMapping } from "./mapping.ts";

/** With several streets, such as home and work, the file doesn't show which one is the company's. */
export function hasCompaniesAndAddress(
  { headers, emptyColumns }: ImportPreview,
  mapping: readonly string[],
): boolean {
  const keys = resolveColumnMap(headers, toImportMapping(mapping)).filter(
    (_, column) => !emptyColumns.includes(column),
  );
  return hasCompanies(keys) && keys.filter((key) => key === "addr_street").length === 1;
}

interface CompanyAddressesProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  disabled: boolean;
}

export const CompanyAddressesChoice = (props: CompanyAddressesProps) => (
  <Checkbox
    {...props}
    label={
      <>
        These are the companies' addresses, too
        <span className="block text-second text-small">
          Invoices to these companies then show them. Leave the box empty if people live there.
        </span>
      </>
    }
  />
);
