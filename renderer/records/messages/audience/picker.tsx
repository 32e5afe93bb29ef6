/** Chooses whom a message to many goes to. */
import { type ReactNode, useMemo } from "react";
import { useLocation } from "react-router";
import type { PickedContact } from "../../../../bridge/contract/contacts.ts";
import { Radio } from "../../../ui/choice.tsx";
import { classes } from "../../../ui/classes.ts";
import { FailureLine } from "../../../ui/failure-line.tsx";
import type { Load } from "../../../ui/use-load.ts";
import {
  type Audience,
  audiencePresets,
  type Channel,
  currentTagFilter,
  resolveAudience,
} from "./audience.ts";
import { AudienceTagPicker, CurrentFilterSummary, ManualContactPicker } from "./custom.tsx";

interface AudiencePickerProps {
  /** How the message travels. */
  requires: Channel;
  /** Ticked in the list of contacts. */
  selectedIds?: readonly string[];
  audience: Audience;
  onChange: (audience: Audience) => void;
  contacts: Load<PickedContact[]>;
}

const NOBODY: readonly PickedContact[] = [];
const CUSTOM = ["tags", "filter", "manual"];

export function AudiencePicker(props: AudiencePickerProps) {
  const { requires, selectedIds = [], audience, onChange, contacts: load } = props;
  const isKnown = load.state === "there";
  const contacts = isKnown ? load.value : NOBODY;
  const selected: Audience = { kind: "selected", contactIds: selectedIds };
  const presets = useMemo(
    () =>
      audiencePresets.map((preset) => ({
        ...preset,
        count: resolveAudience({ kind: "preset", id: preset.id }, contacts, requires).length,
      })),
    [contacts, requires],
  );
  const isCustom = CUSTOM.includes(audience.kind);
  return (
    <div role="radiogroup" aria-label="Audience">
      {load.state === "failed" && (
        <FailureLine onRetry={load.reload} className="mb-2 text-danger">
          The contacts didn’t load ({load.error}).
        </FailureLine>
      )}
      {selectedIds.length > 0 && (
        <AudienceOption
          name="Selected contacts"
          description="From your selection in the list"
          count={isKnown ? resolveAudience(selected, contacts, requires).length : undefined}
          isChosen={audience.kind === "selected"}
          onChoose={() => onChange(selected)}
        />
      )}
      {presets.map(({ id, name, description, count }) => (
        <AudienceOption
          key={id}
          name={name}
          description={description(requires)}
          count={isKnown ? count : undefined}
          isChosen={audience.kind === "preset" && audience.id === id}
          onChoose={() => onChange({ kind: "preset", id })}
        />
      ))}
      <AudienceOption
        name="Custom audience"
        description="Pick by tag, current filter, or manual list"
        isChosen={isCustom}
        onChoose={() => !isCustom && onChange({ kind: "tags", tagIds: [] })}
      />
      {isCustom && <CustomAudience {...props} isKnown={isKnown} contacts={contacts} />}
    </div>
  );
}

interface AudienceOptionProps {
  name: string;
  description: ReactNode;
  count?: number;
  isChosen: boolean;
  onChoose: () => void;
}

const AudienceOption = ({ name, description, count, isChosen, onChoose }: AudienceOptionProps) => (
  <Radio
    name="audience"
    look="row"
    label={name}
    about={description}
    count={count === undefined ? undefined : `${count.toLocaleString()} contacts`}
    checked={isChosen}
    onChoose={onChoose}
  />
);

interface CustomAudienceProps extends Omit<AudiencePickerProps, "contacts"> {
  isKnown: boolean;
  contacts: readonly PickedContact[];
}

function CustomAudience(props: CustomAudienceProps) {
  const { requires, audience, onChange, isKnown, contacts } = props;
  const tagName = currentTagFilter(useLocation().search);
  const tagIds = audience.kind === "tags" ? audience.tagIds : [];
  const contactIds = audience.kind === "manual" ? audience.contactIds : [];
  const reachable = useMemo(
    () => resolveAudience({ kind: "preset", id: "all" }, contacts, requires),
    [contacts, requires],
  );
  return (
    <div className="mt-1 ml-10">
      <div className="mb-3 flex flex-wrap gap-1">
        <AudienceModeButton
          active={audience.kind === "tags"}
          onClick={() => onChange({ kind: "tags", tagIds })}
        >
          By tag
        </AudienceModeButton>
        <AudienceModeButton
          active={audience.kind === "filter"}
          disabled={!tagName}
          title={tagName ? undefined : "No filter active on Contacts page"}
          onClick={() => tagName && onChange({ kind: "filter", tagName })}
        >
          From filter
        </AudienceModeButton>
        <AudienceModeButton
          active={audience.kind === "manual"}
          onClick={() => onChange({ kind: "manual", contactIds })}
        >
          Manual selection
        </AudienceModeButton>
      </div>
      {audience.kind === "tags" && (
        <AudienceTagPicker
          requires={requires}
          tagIds={tagIds}
          onChange={(ids) => onChange({ kind: "tags", tagIds: ids })}
          reachable={reachable}
        />
      )}
      {audience.kind === "filter" && (
        <CurrentFilterSummary
          tagName={tagName}
          requires={requires}
          isLoading={!isKnown}
          count={resolveAudience(audience, contacts, requires).length}
        />
      )}
      {audience.kind === "manual" && (
        <ManualContactPicker
          requires={requires}
          contactIds={contactIds}
          onChange={(ids) => onChange({ kind: "manual", contactIds: ids })}
          reachable={reachable}
        />
      )}
    </div>
  );
}

interface AudienceModeButtonProps {
  active: boolean;
  disabled?: boolean;
  title?: string;
  onClick: () => void;
  children: ReactNode;
}

const AudienceModeButton = ({ active, ...button }: AudienceModeButtonProps) => (
  <button
    type="button"
    aria-pressed={active}
    {...button}
    className={classes(
      "h-7 rounded-md px-2.5 font-medium transition-colors disabled:opacity-40",
      active ? "bg-accent-soft text-accent-ink" : "text-second not-disabled:hover:bg-fill",
    )}
  />
);
