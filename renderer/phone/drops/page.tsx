/** The messages that the user leaves on voicemails with one press. */
import { Plus, Voicemail } from "lucide-react";
import { useState } from "react";
import type { VoicemailDrop } from "../../../domain/api/phone/calls.ts";
import { apiClient } from "../../api/client.ts";
import { useStopOnLeaving } from "../../records/calls/player.ts";
import { EmptyState } from "../../records/page-states.tsx";
import { SortableList, useSettingsData } from "../../settings/index.ts";
import { PrimaryButton } from "../../ui/button.tsx";
import { TextInput } from "../../ui/input.tsx";
import { PageHeader, SettingsSection } from "../../ui/page.tsx";
import { accepted } from "./accepted.ts";
import { DefaultDrop } from "./default-drop.tsx";
import { DropRow } from "./row.tsx";

export function VoicemailDropsSettings() {
  const { data, change, state } = useSettingsData<VoicemailDrop[]>(
    async () => (await accepted(apiClient.voicemailDrops.list())).drops,
  );
  const [name, setName] = useState("");
  const [isCreating, setCreating] = useState(false);
  useStopOnLeaving();

  async function create() {
    setCreating(true);
    const isStored = await change(
      () => accepted(apiClient.voicemailDrops.create(name.trim() || "Untitled drop")),
      { failed: "Could not create the drop." },
    );
    if (isStored) setName("");
    setCreating(false);
  }
  return (
    <>
      <PageHeader
        title="Voicemail drops"
        sub="Messages recorded once, and left on a voicemail with one press during a call."
      />
      <SettingsSection className="mt-6!">
        <ol className="ml-4 list-decimal text-second marker:text-muted">
          <li>Record a drop here. 10 to 20 seconds are best.</li>
          <li>Call a contact. While you are connected, “Drop VM” stands among the buttons.</li>
          <li>
            <strong>Wait for the beep</strong> after their greeting, then press it and pick a drop.
          </li>
          <li>Your end hangs up, and the message plays to its end.</li>
        </ol>
        <p className="mt-2 text-muted text-small">
          Nothing here listens for the beep: pressed while somebody is on the line, it plays to
          them.
        </p>
      </SettingsSection>
      <SettingsSection title="Your drops">
        <form
          className="mb-4 flex gap-2"
          onSubmit={(event) => {
            event.preventDefault();
            void create();
          }}
        >
          <TextInput
            aria-label="Name of a new drop"
            placeholder="Name (e.g. Quick intro, Follow-up after demo)"
            maxLength={100}
            value={name}
            onChange={({ target }) => setName(target.value)}
          />
          <PrimaryButton icon={Plus} loading={isCreating} loadingLabel="Creating…">
            Create
          </PrimaryButton>
        </form>
        {state}
        {data && data.length > 0 && (
          <SortableList items={data}>
            {(drop) => <DropRow drop={drop} change={change} />}
          </SortableList>
        )}
        {data?.length === 0 && (
          <EmptyState
            variant="plain"
            icon={Voicemail}
            title="No voicemail drops yet"
            hint="Create one above, then record it by phone, upload a sound, or have a text read."
          />
        )}
      </SettingsSection>
      {data?.some(({ has_audio }) => has_audio) && <DefaultDrop drops={data} />}
    </>
  );
}
