import type { ReactNode } from "react";
import type { BriefHint, FrontdeskBrief } from "../../../domain/api/frontdesk.ts";
import { Radio, ToggleRow } from "../../ui/choice.tsx";
import { FieldGrid, FormField } from "../../ui/form.tsx";
import { SelectInput, TextArea, TextInput } from "../../ui/input.tsx";
import { Topics } from "./topics.tsx";

export interface BriefProps {
  brief: FrontdeskBrief;
  hints: Partial<Record<BriefHint, string>>;
  set: (change: Partial<FrontdeskBrief>) => void;
}

type TextKey = {
  [Key in keyof FrontdeskBrief]: FrontdeskBrief[Key] extends string ? Key : never;
}[keyof FrontdeskBrief];

const STANCES = [
  ["fixed", "She may quote these prices"],
  ["ranges", "She may give these ranges, never a firm number"],
  ["never", "She never quotes a price"],
] as const;

export function BriefFields({ brief, hints, set }: BriefProps) {
  const { pricing, booking, urgent, callers } = brief;
  const text = (key: TextKey, label: string, options: { hint?: string; long?: boolean } = {}) => {
    const Field = options.long ? TextArea : TextInput;
    return (
      <FormField label={label} hint={options.hint ?? hints[key as BriefHint]}>
        <Field
          value={brief[key]}
          onChange={({ target }: { target: { value: string } }) => set({ [key]: target.value })}
        />
      </FormField>
    );
  };
  const area = (
    label: string,
    hint: string | undefined,
    value: string,
    onChange: (text: string) => void,
  ) => (
    <FormField label={label} hint={hint}>
      <TextArea value={value} onChange={({ target }) => onChange(target.value)} />
    </FormField>
  );

  return (
    <div className="divide-y divide-line rounded-lg border border-line px-4">
      <Group title="Your business">
        <FieldGrid>
          {text("business_name", "Business name, as Ilvy says it")}
          {text("where", "Where you work")}
        </FieldGrid>
        {text("one_liner", "What you do, in one line")}
        <FieldGrid>
          {text("hours", "Hours, as Ilvy says them")}
          {text("after_hours", "Outside those hours")}
        </FieldGrid>
      </Group>
      <Topics topics={brief.topics} onChange={(topics) => set({ topics })} />
      <Group title="Prices">
        <fieldset className="flex flex-col gap-2">
          <legend className="sr-only">What she says of prices</legend>
          {STANCES.map(([stance, label]) => (
            <Radio
              key={stance}
              name="pricing"
              checked={pricing.stance === stance}
              onChoose={() => set({ pricing: { ...pricing, stance } })}
              label={label}
            />
          ))}
        </fieldset>
        <TextArea
          aria-label="Prices"
          placeholder={
            pricing.stance === "never"
              ? 'What she says instead (optional), e.g. "every job is quoted after a look"'
              : hints.pricing_detail
          }
          value={pricing.detail}
          onChange={({ target }) => set({ pricing: { ...pricing, detail: target.value } })}
        />
      </Group>
      <Group title="Booking">
        <FieldGrid>
          {area("What she may book", hints.booking_allowed, booking.allowed, (allowed) =>
            set({ booking: { ...booking, allowed } }),
          )}
          {area("What needs you first", hints.booking_needs_owner, booking.needs_owner, (needs) =>
            set({ booking: { ...booking, needs_owner: needs } }),
          )}
        </FieldGrid>
      </Group>
      <Group title="Urgent calls">
        {area("What counts as urgent", hints.urgent_what, urgent.what, (what) =>
          set({ urgent: { ...urgent, what } }),
        )}
        <FormField label="When it is urgent" hint={hints.urgent_action}>
          <SelectInput
            value={urgent.action}
            onChange={({ target }) =>
              set({ urgent: { ...urgent, action: target.value as typeof urgent.action } })
            }
          >
            <option value="handoff">Flag it for me right away (callback within the hour)</option>
            <option value="message">Take a message marked urgent</option>
          </SelectInput>
        </FormField>
      </Group>
      <Group title="Callers">
        <FieldGrid>
          {area("Someone new calls", hints.callers_new, callers.new, (next) =>
            set({ callers: { ...callers, new: next } }),
          )}
          {area(
            "Someone already in your contacts calls",
            hints.callers_existing,
            callers.existing,
            (next) => set({ callers: { ...callers, existing: next } }),
          )}
        </FieldGrid>
        <ToggleRow
          checked={brief.trust_caller_id}
          onChange={(on) => set({ trust_caller_id: on })}
          label="Recognise callers by their number"
          hint="When the number matches a contact, Ilvy also gets what you know about them: jobs, notes, past calls, bookings, open to-dos. Off, she gets their name only unless the phone network verified the caller ID, which most lines don’t. A caller faking a number could learn what you know about that customer, never their email or numbers."
        />
        {text("fallback_phone", "Your cell, for when Ilvy can’t take a call", {
          hint: "Calls to her number ring it while she is switched off, and in your hours to answer first. Leave it empty and they go to voicemail. Don’t forward this cell to Ilvy, or she can’t reach you.",
        })}
      </Group>
      <Group title="The rest">
        {area(
          "Never",
          "One per line. She already never makes anything up, never takes a card, and never talks about other customers.",
          brief.never.join("\n"),
          (lines) => set({ never: lines.split("\n") }),
        )}
        {text("others", "Everyone else who calls", { long: true })}
        {text("extra", "Anything else she should know", { long: true })}
      </Group>
    </div>
  );
}

const Group = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="flex flex-col gap-3 py-4">
    <h3 className="font-semibold">{title}</h3>
    {children}
  </section>
);
