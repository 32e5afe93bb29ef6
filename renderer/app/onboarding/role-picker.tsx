import { useEffect, useState } from "react";
import type { RoleTemplatePreview } from "../../../domain/api/onboarding.ts";
import { apiClient } from "../../api/client.ts";
import { FormField } from "../../ui/form.tsx";
import { TextInput } from "../../ui/input.tsx";
import { FilterChip } from "../../ui/pill.tsx";
import { useLoad } from "../../ui/use-load.ts";

interface RolePickerProps {
  value: string;
  onChange: (trade: string) => void;
}

export function RolePicker({ value, onChange }: RolePickerProps) {
  const suggestions = useLoad(() => apiClient.onboarding.roleSuggestions(), []);
  const trades = suggestions.state === "loaded" ? suggestions.value.suggestions : [];
  const preview = usePreview(value.trim());
  const label = (
    <>
      What do you do? <span className="font-normal text-muted">(optional)</span>
    </>
  );
  return (
    <div>
      <FormField label={label}>
        <TextInput
          className="h-10!"
          maxLength={60}
          placeholder="e.g. roofing, consulting, real estate…"
          value={value}
          onChange={(event) => onChange(event.target.value)}
        />
      </FormField>
      <div className="mt-2 flex flex-wrap gap-1.5">
        {trades
          .filter(({ id }) => id !== "other")
          .map(({ id, label }) => (
            <FilterChip
              key={id}
              label={label}
              edged
              active={preview?.role === id}
              onClick={() => onChange(label)}
            />
          ))}
      </div>
      {/* Has a minimum height, so that nothing moves under the pointer when the preview appears. */}
      <div aria-live="polite" className="mt-4 min-h-20">
        {preview && <Preview {...preview} />}
      </div>
    </div>
  );
}

const TYPING_PAUSE_MS = 350;

function usePreview(trade: string): RoleTemplatePreview | null {
  const [preview, setPreview] = useState<RoleTemplatePreview | null>(null);
  useEffect(() => {
    if (!trade) return setPreview(null);
    let isCurrent = true;
    const timer = setTimeout(async () => {
      const found = await apiClient.onboarding.roleTemplatePreview(trade).catch(() => null);
      if (isCurrent) setPreview(found);
    }, TYPING_PAUSE_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [trade]);
  return trade ? preview : null;
}

const TONES = { won: "text-success", lost: "text-danger", normal: "" };

function Preview({ label, matched, stages }: RoleTemplatePreview) {
  return (
    <>
      <p className="text-second">
        {matched ? (
          <>
            We'll set up a <strong className="font-semibold text-ink">{label}</strong> pipeline:
          </>
        ) : (
          "We'll start you with a general pipeline — every stage can be renamed in a minute:"
        )}
      </p>
      <p className="font-medium">
        {stages.map(({ name, kind }, index) => (
          <span key={name}>
            {index > 0 && <span className="font-normal text-muted"> › </span>}
            <span className={TONES[kind]}>{name}</span>
          </span>
        ))}
      </p>
      <p className="text-muted text-small">You can rename or reorder these any time in Settings.</p>
    </>
  );
}
