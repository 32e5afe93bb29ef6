import { Phone } from "lucide-react";
import { useState } from "react";
import type { ImportableNumber, ImportPreview } from "../../../domain/api/phone.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { countOf } from "../../ui/counts.ts";
import { Modal } from "../../ui/modal.tsx";
import { formatPhone } from "../../ui/phone.ts";
import { StatusPill } from "../../ui/pill.tsx";

interface TwilioImportPickerProps {
  preview: ImportPreview;
  onCancel: () => void;
  /** Resolves when the import has ended, also if it has failed. */
  onImport: (sids: string[]) => Promise<void>;
}

const isAvailable = ({ claim_status }: ImportableNumber) => claim_status !== "claimed_by_other";

export function TwilioImportPicker({ preview, onCancel, onImport }: TwilioImportPickerProps) {
  const { numbers, account_friendly_name: name, subaccounts_found: subaccounts } = preview;
  const available = numbers.filter(isAvailable);
  const [chosen, setChosen] = useState(() => available.map(({ sid }) => sid));
  const [isImporting, setImporting] = useState(false);
  const accounts = [...new Set(numbers.map(({ account_sid }) => account_sid))];

  async function importChosen() {
    setImporting(true);
    await onImport(chosen);
    setImporting(false);
  }
  const accountName = name ? `"${name}"` : "your Twilio account";
  const across = subaccounts > 0 ? ` across ${countOf(subaccounts, "subaccount")}` : "";
  return (
    <Modal
      open
      onClose={onCancel}
      dismissable={!isImporting}
      dismissOnClickOutside
      icon={Phone}
      title="Choose which numbers to import"
      footerStart={`${chosen.length} of ${available.length} selected`}
      footer={
        <>
          <SecondaryButton disabled={isImporting} onClick={onCancel}>
            Cancel
          </SecondaryButton>
          <PrimaryButton
            type="button"
            loading={isImporting}
            loadingLabel="Importing…"
            disabled={chosen.length === 0}
            onClick={importChosen}
          >
            Import {countOf(chosen.length, "number")}
          </PrimaryButton>
        </>
      }
    >
      <p className="mb-3 text-second">
        Found {countOf(numbers.length, "number")} in {accountName}
        {across}. Pick the ones to add to this Halvery account.
      </p>
      {accounts.map((account) => {
        const numbersOfAccount = numbers.filter(({ account_sid }) => account_sid === account);
        return (
          <section key={account} className="mb-3">
            {accounts.length > 1 && (
              <h3 className="mb-1 font-medium text-second text-small">
                {numbersOfAccount[0]?.account_friendly_name || `${account.slice(0, 10)}…`}
              </h3>
            )}
            <ul className="rounded-lg border border-line">
              {numbersOfAccount.map((number) => (
                <NumberRow
                  key={number.sid}
                  number={number}
                  isChosen={chosen.includes(number.sid)}
                  disabled={isImporting || !isAvailable(number)}
                  onToggle={(on) =>
                    setChosen((all) =>
                      on ? [...all, number.sid] : all.filter((sid) => sid !== number.sid),
                    )
                  }
                />
              ))}
            </ul>
          </section>
        );
      })}
      {available.length === 0 && (
        <p className="text-second">
          All numbers in this Twilio org are already in use by other Halvery accounts. Disconnect
          those accounts first, or buy a new number in your Twilio Console.
        </p>
      )}
    </Modal>
  );
}

interface NumberRowProps {
  number: ImportableNumber;
  isChosen: boolean;
  disabled: boolean;
  onToggle: (on: boolean) => void;
}

function NumberRow({ number, isChosen, disabled, onToggle }: NumberRowProps) {
  const { phone_number, friendly_name, claim_status, claimed_by_email: owner } = number;
  const phone = formatPhone(phone_number);
  return (
    <li className="border-line border-t first:border-t-0">
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the box inside is the control */}
      <label className="flex min-h-12 items-center gap-3 px-4 py-1.5">
        <Checkbox checked={isChosen} disabled={disabled} onChange={onToggle} />
        <span className="min-w-0 flex-1">
          <span className="block font-medium">{phone}</span>
          {friendly_name && friendly_name !== phone && (
            <span className="block truncate text-muted text-small">{friendly_name}</span>
          )}
        </span>
        {claim_status === "claimed_by_you" && <StatusPill>Already imported</StatusPill>}
        {claim_status === "claimed_by_other" && (
          <span title={owner ? `In use by ${owner}` : "In use by another Halvery account"}>
            <StatusPill tone="warning">In use by another account</StatusPill>
          </span>
        )}
      </label>
    </li>
  );
}
