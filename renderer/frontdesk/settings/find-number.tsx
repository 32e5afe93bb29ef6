import { useState } from "react";
import { toast } from "sonner";
import type { FrontdeskCountry, NumberCandidate } from "../../../domain/api/frontdesk.ts";
import { apiClient } from "../../api/client.ts";
import { OtherCountriesNote } from "../../phone/index.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { confirm } from "../../ui/confirm.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FormField } from "../../ui/form.tsx";
import { SelectInput, TextInput } from "../../ui/input.tsx";
import { formatPhone } from "../../ui/phone.ts";
import { reloadFrontdeskCards } from "./reload-cards.ts";

export function FindNumber({ country: initialCountry }: { country: FrontdeskCountry }) {
  const [country, setCountry] = useState(initialCountry);
  const [area, setArea] = useState("");
  const [found, setFound] = useState<{ country: FrontdeskCountry; numbers: NumberCandidate[] }>();
  const [running, setRunning] = useState<"search" | "take" | null>(null);

  async function find() {
    setRunning("search");
    try {
      const { candidates } = await apiClient.frontdesk.numberFind(country, area || undefined);
      setFound({ country, numbers: candidates });
      if (candidates.length === 0) {
        toast.error(
          area
            ? `No numbers in area code ${area} right now. Try a nearby one.`
            : "No numbers available right now. Try again in a minute.",
        );
      }
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not search for a number."));
    }
    setRunning(null);
  }
  async function take(candidate: NumberCandidate, country: FrontdeskCountry) {
    const { phone_number } = candidate;
    const place = placeOf(candidate);
    const sure = await confirm({
      title: `Take ${formatPhone(phone_number)}?`,
      body: `${place ? `A ${place} number. ` : ""}This becomes your Frontdesk number, and takes calls for Ilvy only. Twilio charges your account for it each month.`,
      confirmLabel: "Take this number",
      danger: false,
    });
    if (!sure) return;
    setRunning("take");
    try {
      const { number } = await apiClient.frontdesk.numberProvision({ country, phone_number });
      toast.success(
        number ? `Your Frontdesk number is ${formatPhone(number.phone_number)}.` : "Done.",
      );
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not get a number."));
      setFound(undefined);
    }
    setRunning(null);
    reloadFrontdeskCards();
  }
  return (
    <Card className="p-4">
      <h3 className="font-semibold">Get your Frontdesk number</h3>
      <p className="text-second">
        Ilvy answers a number of her own. Pick a local one, then forward your business line to it:
        all calls, or only the ones you don’t pick up. Your customers keep calling the number they
        already know.
      </p>
      <OtherCountriesNote isElsewhere />
      <form
        onSubmit={(event) => {
          event.preventDefault();
          if (!running) void find();
        }}
        className="mt-3 flex flex-wrap items-end gap-3"
      >
        <FormField label="Country">
          <SelectInput
            value={country}
            onChange={({ target }) => setCountry(target.value as FrontdeskCountry)}
          >
            <option value="US">United States</option>
            <option value="CA">Canada</option>
          </SelectInput>
        </FormField>
        <FormField label="Area code (optional)" className="w-36">
          <TextInput
            inputMode="numeric"
            placeholder={country === "CA" ? "416" : "415"}
            value={area}
            onChange={({ target }) => setArea(target.value.replace(/\D/g, "").slice(0, 3))}
          />
        </FormField>
        <SecondaryButton type="submit" disabled={running !== null}>
          {running === "search" ? "Searching…" : found ? "Find again" : "Find a number"}
        </SecondaryButton>
      </form>
      {found && found.numbers.length > 0 && (
        <ul className="mt-4 border-line border-t">
          {found.numbers.map((candidate) => (
            <li
              key={candidate.phone_number}
              className="flex min-h-11 items-center gap-3 border-line border-b last:border-b-0"
            >
              <span className="font-medium">{formatPhone(candidate.phone_number)}</span>
              <span className="min-w-0 flex-1 truncate text-second">
                {placeOf(candidate) || "Local"}
              </span>
              <SecondaryButton
                size="sm"
                disabled={running !== null}
                onClick={() => take(candidate, found.country)}
              >
                Take this one
              </SecondaryButton>
            </li>
          ))}
        </ul>
      )}
    </Card>
  );
}

const placeOf = ({ locality, region }: NumberCandidate) =>
  [locality, region].filter(Boolean).join(", ");
