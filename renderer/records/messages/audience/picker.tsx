/** Chooses the recipients of a bulk message. */
import type { ReactNode } from "react";
import { useLocation } from "react-router";
import type { Audience, Channel } from "../../../../domain/audience.ts";
import { apiClient } from "../../../api/client.ts";
import { Radio } from "../../../ui/choice.tsx";
import { classes } from "../../../ui/classes.ts";
import { FailureLine } from "../../../ui/failure-line.tsx";
import { useLoad } from "../../../ui/use-load.ts";
import { audiencePresets, currentTagFilter } from "./audience.ts";
import { AudienceTagPicker, CurrentFilterSummary, ManualContactPicker } from "./custom.tsx";
import { type Recipients, useRecipients } from "./use-recipients.ts";

interface AudiencePickerProps {
  channel: Channel;
  /** Contacts that are selected in the list behind the dialog. */
  selectedIds?: readonly string[];
  audience: Audience;
  onChange: (audience: Audience) => void;
  /** The recipients of `audience`. */
  recipients: Recipients;
}

const CUSTOM = ["tags", "filter", "manual"];

export function AudiencePicker(props: AudiencePickerProps) {
  const { channel, selectedIds = [], audience, onChange, recipients } = props;
  const load = useLoad(() => apiClient.contacts.audienceReach(channel), [channel]);
  const presetCounts = load.state === "loaded" ? load.value : null;
  const selected: Audience = { kind: "selected", contactIds: selectedIds };
  const selectedRecipients = useRecipients(channel, selected).load;
  const loads = [load, recipients.load, selectedRecipients];
  const failed = loads.find(({ state }) => state === "failed");
  const isCustom = CUSTOM.includes(audience.kind);
  return (
    <div role="radiogroup" aria-label="Audience">
      {failed?.state === "failed" && (
        <FailureLine
          onRetry={() => {
            for (const source of loads) source.reload();
          }}
          className="mb-2 text-danger"
        >
          The contacts didn’t load ({failed.error}).
        </FailureLine>
      )}
      {selectedIds.length > 0 && (
        <AudienceOption
          name="Selected contacts"
          description="From your selection in the list"
          count={
            selectedRecipients.state === "loaded" ? selectedRecipients.value.length : undefined
          }
          isChosen={audience.kind === "selected"}
          onChoose={() => onChange(selected)}
        />
      )}
      {audiencePresets.map(({ id, name, description }) => (
        <AudienceOption
          key={id}
          name={name}
          description={description(channel)}
          count={presetCounts?.[id]}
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
      {isCustom && <CustomAudience {...props} />}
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

function CustomAudience(props: AudiencePickerProps) {
  const { channel, audience, onChange, recipients } = props;
  const tagName = currentTagFilter(useLocation().search);
  const tagIds = audience.kind === "tags" ? audience.tagIds : [];
  const contactIds = audience.kind === "manual" ? audience.contactIds : [];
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
          channel={channel}
          tagIds={tagIds}
          onChange={(ids) => onChange({ kind: "tags", tagIds: ids })}
          count={recipients.ids.length}
        />
      )}
      {audience.kind === "filter" && (
        <CurrentFilterSummary
          tagName={tagName}
          channel={channel}
          isLoading={recipients.load.state === "loading"}
          count={recipients.ids.length}
        />
      )}
      {audience.kind === "manual" && (
        <ManualContactPicker
          channel={channel}
          contactIds={contactIds}
          onChange={(ids) => onChange({ kind: "manual", contactIds: ids })}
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
