/** The second step of the wizard: the name and the audience. */
import type { ReactNode } from "react";
import type { CampaignChannel } from "../../../../domain/api/campaigns/campaigns.ts";
import { ManualContactPicker } from "../../../records/messages/audience/custom.tsx";
import { Radio } from "../../../ui/choice.tsx";
import { FormField } from "../../../ui/form.tsx";
import { TextInput } from "../../../ui/input.tsx";
import { StatusChipPicker, TagChips, useStatuses } from "../../editor/audience/chips.tsx";
import { toggled } from "../../editor/audience/filter.ts";
import type { NewAudience } from "./audience.ts";

interface DetailsProps {
  templateName: string | undefined;
  channel: CampaignChannel;
  name: string;
  onName: (name: string) => void;
  audience: NewAudience;
  onAudience: (audience: NewAudience) => void;
  /** Called when the user presses Enter in the name field. */
  onDone: () => void;
}

const CHOICES: { mode: NewAudience["mode"]; label: string; about: ReactNode }[] = [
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
  const { templateName, channel, name, onName, audience, onAudience, onDone } = props;
  const change = (changes: Partial<NewAudience>) => onAudience({ ...audience, ...changes });
  const { mode, tags, contacts } = audience;
  return (
    <>
      <h2 className="text-title">Name and audience</h2>
      <p className="mt-1 text-second">
        {templateName
          ? `Using template ${templateName} — tweak the name and audience, then create the draft.`
          : "A friendly name for your own reference + who gets the message."}
      </p>
      {/* The name has a form of its own, because Enter in the contact search has to pick a contact. */}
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
                {mode === "status" && <Statuses audience={audience} change={change} />}
                {mode === "contacts" && (
                  <ManualContactPicker
                    channel={channel === "sms" ? "phone" : "email"}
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
  audience: NewAudience;
  change: (changes: Partial<NewAudience>) => void;
}

const Statuses = ({ audience: { statuses }, change }: StatusesProps) => (
  <StatusChipPicker
    statuses={useStatuses()}
    picked={statuses}
    onToggle={(status) => change({ statuses: toggled(statuses, status) })}
  />
);
