/** Edits a sender address: the part before the @, and one of the account's domains. */
import { TriangleAlert } from "lucide-react";
import { type ReactNode, useId, useState } from "react";
import type { SendingDomain } from "../../../domain/api/campaigns/sending.ts";
import { SelectInput, TextInput } from "../../ui/input.tsx";

interface SenderAddressInputProps {
  label: ReactNode;
  hint?: ReactNode;
  value: string;
  onChange: (address: string) => void;
  domains: readonly Pick<SendingDomain, "name" | "verified">[];
  disabled?: boolean;
  placeholder?: string;
  /** The list of domains may be out of date. */
  stale?: boolean;
}

const COMPLETE = /^[^\s@]+@[^\s@.]+\.[^\s@]+$/;
const CUSTOM = "__custom__";

export function SenderAddressInput(props: SenderAddressInputProps) {
  const { label, hint, value, onChange, domains, disabled, placeholder, stale } = props;
  const id = useId();
  const notesId = useId();
  const [isFree, setFree] = useState(false);
  const at = value.lastIndexOf("@");
  const local = at < 0 ? value : value.slice(0, at);
  const domain = at < 0 ? "" : value.slice(at + 1);
  const listedDomain = domains.find(
    ({ name }) => name.toLowerCase() === domain.trim().toLowerCase(),
  );
  // Keeps the domain while the user rewrites the part before the @.
  const [chosen, setChosen] = useState<string | null>(null);
  const shown = listedDomain?.name ?? chosen ?? domains[0]?.name;
  const isSplit = !isFree && shown !== undefined && (domain === "" || listedDomain !== undefined);
  const field = { id, disabled, "aria-describedby": notesId };
  return (
    <div className="flex min-w-0 flex-col gap-1">
      <label htmlFor={id} className="font-medium text-second text-small">
        {label}
      </label>
      {isSplit ? (
        <span className="flex items-center gap-1.5">
          <TextInput
            {...field}
            aria-label="Address before the @"
            placeholder="hello"
            value={local}
            onChange={({ target }) => {
              setChosen(shown);
              const typed = target.value.trim();
              onChange(typed && `${typed}@${shown}`);
            }}
            className="flex-1"
          />
          <span className="text-muted">@</span>
          <SelectInput
            aria-label="Sending domain"
            disabled={disabled}
            value={shown}
            onChange={({ target }) =>
              target.value === CUSTOM ? setFree(true) : onChange(`${local}@${target.value}`)
            }
            className="flex-1"
          >
            {domains.map(({ name, verified }) => (
              <option key={name} value={name}>
                {name + (verified ? "" : " (unverified)")}
              </option>
            ))}
            <option value={CUSTOM}>Custom…</option>
          </SelectInput>
        </span>
      ) : (
        <TextInput
          {...field}
          type="email"
          placeholder={placeholder}
          value={value}
          onChange={({ target }) => onChange(target.value)}
          // Shows the list again if the address has one of its domains.
          onBlur={() => setFree(false)}
        />
      )}
      <div id={notesId} className="flex flex-col gap-1 text-muted text-small empty:hidden">
        {value.trim() !== "" && !COMPLETE.test(value.trim()) && (
          <Warning>
            <b>{value.trim()}</b> is not a complete email address, so every send using it will be
            rejected. It needs to look like hello@yourbusiness.example.
          </Warning>
        )}
        {listedDomain && !listedDomain.verified && (
          <Warning>
            <b>{domain}</b> is not verified in Resend yet — sends from it will be rejected until DNS
            is set up. You can still save this and finish verifying later.
          </Warning>
        )}
        {stale && domains.length > 0 && (
          <p>Could not reach Resend to refresh this list — it may be out of date.</p>
        )}
        {hint && <p>{hint}</p>}
      </div>
    </div>
  );
}

const Warning = ({ children }: { children: ReactNode }) => (
  <p className="text-warning">
    <TriangleAlert size={12} className="mr-1.5 inline align-[-1px]" />
    {children}
  </p>
);
