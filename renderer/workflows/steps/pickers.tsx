import { type CampaignRow, hasBegun } from "../../../domain/api/campaigns/campaigns.ts";
import type { StepConfig } from "../../../domain/api/workflows.ts";
import { apiClient } from "../../api/client.ts";
import { FormField } from "../../ui/form.tsx";
import { SelectInput } from "../../ui/input.tsx";
import { useLoad } from "../../ui/use-load.ts";

interface Choice {
  id: string;
  name: string;
  /** Shown in the list instead of the name. */
  label?: string;
}

interface ChoiceSelectProps {
  label: string;
  load:
    | { state: "loading" }
    | { state: "failed"; error: string }
    | { state: "loaded"; value: readonly Choice[] };
  value: string | null | undefined;
  /** The name of the chosen entry when it was chosen. */
  name?: string | null;
  /** The text of the first option, which chooses nothing. */
  none: string;
  hint?: string;
  onPick: (choice: Choice | null) => void;
}

/** Also shows the chosen entry while the list loads, and after the entry was deleted. */
export function ChoiceSelect(props: ChoiceSelectProps) {
  const { label, load, value, name, none, hint, onPick } = props;
  const choices = load.state === "loaded" ? load.value : [];
  const isListed = choices.some(({ id }) => id === value);
  const former =
    load.state === "loaded" ? `${name || "Chosen before"} (no longer available)` : name;
  return (
    <FormField
      label={label}
      hint={hint}
      error={load.state === "failed" && `The choices didn’t load: ${load.error}`}
    >
      <SelectInput
        value={value ?? ""}
        onChange={({ target }) => onPick(choices.find(({ id }) => id === target.value) ?? null)}
      >
        <option value="">{load.state === "loading" ? "Loading…" : none}</option>
        {value && !isListed && <option value={value}>{former || "…"}</option>}
        {choices.map((choice) => (
          <option key={choice.id} value={choice.id}>
            {choice.label ?? choice.name}
          </option>
        ))}
      </SelectInput>
    </FormField>
  );
}

interface PickerProps {
  config: StepConfig;
  onConfig: (changes: Partial<StepConfig>) => void;
}

export function OngoingCampaignPicker({ config, onConfig }: PickerProps) {
  const load = useLoad(async () => {
    const { campaigns } = await apiClient.campaigns.list({ limit: 200 });
    return campaigns
      .filter(({ enrolment_mode }) => enrolment_mode === "ongoing")
      .filter(({ status }) => status !== "sent" && status !== "archived")
      .map((campaign) => ({ ...campaign, label: `${campaign.name} · ${campaign.status}` }));
  }, []);
  const chosen = load.state === "loaded" && load.value.find(({ id }) => id === config.campaign_id);
  const isEmpty = load.state === "loaded" && load.value.length === 0;
  return (
    <ChoiceSelect
      label="Ongoing campaign"
      load={load}
      value={config.campaign_id}
      name={config.campaign_name}
      none={isEmpty ? "No ongoing campaigns yet" : "Pick a campaign…"}
      hint={
        chosen && chosen.status !== "sending"
          ? `"${chosen.name}" is ${chosen.status}. ${whatHappensIn(chosen)}`
          : "Puts the contact this run is about in at the first step, under the campaign's own rules: skipped if they have unsubscribed or opted out, never added twice. Make a campaign Ongoing in its editor to see it here."
      }
      onPick={(campaign) =>
        onConfig({ campaign_id: campaign?.id ?? "", campaign_name: campaign?.name ?? null })
      }
    />
  );
}

/** A campaign whose schedule was cancelled before it began takes nobody in. */
const whatHappensIn = (campaign: CampaignRow): string =>
  campaign.status === "paused" && hasBegun(campaign)
    ? "Contacts who are added now get its first message once you resume it."
    : "The step fails until the campaign is sending — start it from Campaigns.";

interface StagePickerProps extends PickerProps {
  label: string;
  /** Without a stage, the new deal gets the first open stage. */
  optional?: boolean;
}

export function DealStagePicker({ config, onConfig, label, optional }: StagePickerProps) {
  const load = useLoad(async () => {
    const [pipelines, stages] = await Promise.all([
      apiClient.deals.pipelines.list().catch(() => []),
      apiClient.deals.stages.list(),
    ]);
    return stages.map(({ id, name, pipeline_id, is_won, is_lost }): Choice => {
      const pipeline =
        pipelines.length > 1 && pipelines.find((candidate) => candidate.id === pipeline_id);
      const full = pipeline ? `${pipeline.name} › ${name}` : name;
      const mark = is_won ? " (won)" : is_lost ? " (lost)" : "";
      return { id, name: full, label: full + mark };
    });
  }, []);
  return (
    <ChoiceSelect
      label={label}
      load={load}
      value={config.stage_id}
      name={config.stage_name}
      none={optional ? "First open stage" : "Pick a stage…"}
      onPick={(stage) => onConfig({ stage_id: stage?.id ?? null, stage_name: stage?.name ?? null })}
    />
  );
}

export const useStatuses = () =>
  useLoad<readonly Choice[]>(async () => (await apiClient.contactStatuses.list()).statuses, []);

const NO_STATUS: Choice = { id: "none", name: "No status", label: "No status (clear it)" };

export function ContactStatusPicker({ config, onConfig }: PickerProps) {
  const load = useStatuses();
  return (
    <ChoiceSelect
      label="Status"
      load={load.state === "loaded" ? { ...load, value: [...load.value, NO_STATUS] } : load}
      value={config.status}
      name={config.status_name}
      none="Pick a status…"
      onPick={(status) =>
        onConfig({ status: status?.id ?? null, status_name: status?.name ?? null })
      }
    />
  );
}
