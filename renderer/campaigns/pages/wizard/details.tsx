/** The second step: the name, and whom it goes to. */
import type { ReactNode } from "react";
import type { CampaignChannel } from "../../../../domain/api/campaigns/campaigns.ts";
import { ManualContactPicker } from "../../../records/messages/audience/custom.tsx";
import { Radio } from "../../../ui/choice.tsx";
import { FormField } from "../../../ui/form.tsx";
import { TextInput } from "../../../ui/input.tsx";
import { StatusChipPicker, TagChips, useStatuses } from "../../editor/audience/chips.tsx";
import { toggled } from "../../editor/audience/filter.ts";
import type { Wanted } from "./audience.ts";

interface DetailsProps {
  templateName: string | undefined;
  channel: CampaignChannel;
  name: string;
  onName: (name: string) => void;
  wanted: Wanted;
  onWanted: (wanted: Wanted) => void;
  /** Enter in the name. */
  onDone: () => void;
}

const CHOICES: { mode: Wanted["mode"]; label: string; about: ReactNode }[] = [
  {
    mode: "all",
    label: "All contacts",
    about:
      "Everyone in your CRM. The editor will warn you if some contacts can't receive the channel you pick.",
  },
  {
    mode: "tag",
    label: "Contacts with a tag",
    about: (
      <>
        Pick as many as you like — anyone carrying <b className="font-semibold">at least one</b> of
        them is included.
      </>
    ),
  },
  {
    mode: "status",
    label: "Contacts in a status",
    about: (
      <>
        Everyone in <b className="font-semibold">any</b> of the statuses you pick, as they are when
        it sends.
      </>
    ),
  },
  {
    mode: "contacts",
    label: "Specific contacts",
    about: "Search and pick people by name. Sends to exactly these and nobody else.",
  },
];

export function Details(props: DetailsProps) {
  const { templateName, channel, name, onName, wanted, onWanted, onDone } = props;
  const change = (changes: Partial<Wanted>) => onWanted({ ...wanted, ...changes });
  const { mode, tags, contacts } = wanted;
  return (
    <>
      <h2 className="text-title">Name and audience</h2>
      <p className="mt-1 text-second">
        {templateName
          ? `Using template ${templateName} — tweak the name and audience, then create the draft.`
          : "A friendly name for your own reference + who gets the message."}
      </p>
      {/* Of its own, so that Enter in the search for people picks one. */}
      <form
        onSubmit={(event) => {
          event.preventDefault();
          onDone();
        }}
      >
        <FormField
          label="Campaign name"
          hint="Only you see this — it's not the email subject."
          className="mt-5"
        >
          <TextInput
            autoFocus
            maxLength={200}
            value={name}
            placeholder="e.g. June newsletter"
            onChange={({ target }) => onName(target.value)}
          />
        </FormField>
      </form>
      <fieldset className="mt-6 flex flex-col gap-2">
        <legend className="mb-1 font-medium text-second text-small">Audience</legend>
        {CHOICES.map((choice) => (
          <div key={choice.mode}>
            <Radio
              name="audience"
              look="card"
              label={choice.label}
              about={choice.about}
              checked={choice.mode === mode}
              onChoose={() => change({ mode: choice.mode })}
            />
            {choice.mode === mode && mode !== "all" && (
              <div className="py-3 pl-10 max-md:pl-0">
                {mode === "tag" && (
                  <TagChips
                    picked={tags}
                    onToggle={(tag) => change({ tags: toggled(tags, tag) })}
                  />
                )}
                {mode === "status" && <Statuses wanted={wanted} change={change} />}
                {mode === "contacts" && (
                  <ManualContactPicker
                    requires={channel === "sms" ? "phone" : "email"}
                    contactIds={contacts}
                    onChange={(picked) => change({ contacts: picked })}
                  />
                )}
              </div>
            )}
          </div>
        ))}
      </fieldset>
    </>
  );
}

interface StatusesProps {
  wanted: Wanted;
  change: (changes: Partial<Wanted>) => void;
}

const Statuses = ({ wanted: { statuses }, change }: StatusesProps) => (
  <StatusChipPicker
    statuses={useStatuses()}
    picked={statuses}
    onToggle={(status) => change({ statuses: toggled(statuses, status) })}
  />
);
